import { type KeyboardEvent, type MouseEvent, useEffect, useRef } from "react";
import { useT } from "../../texts";
import { Button, classes } from "../../ui";
import styles from "./OrderButtons.module.css";
import { feedbackOf, OrderRunsStore, watchOrderRuns } from "./order-runs";
import { formatLot, previewOrder } from "./order-ticket";
import { type TicketSource, useTicket } from "./use-ticket";

type Side = "buy" | "sell";

export interface OrderButtonsProps {
  panelId: string;
  source: TicketSource;
  onOrder: (side: Side) => void;
}

/** Each button shows the price, the lots and the money at risk of exactly the order that it sends. */
export function OrderButtons({ panelId, source, onOrder }: OrderButtonsProps) {
  const t = useT();
  const ticket = useTicket(source);
  const feedback = OrderRunsStore((state) => feedbackOf(state, panelId));
  const isSending = feedback.art === "submitting";
  useEffect(() => watchOrderRuns(panelId), [panelId]);

  // A disabled button loses the focus; a trader at the keyboard goes on where he was.
  const pressed = useRef<HTMLButtonElement | null>(null);
  useEffect(() => {
    if (isSending || !pressed.current) return;
    if (document.activeElement === document.body) pressed.current.focus();
    pressed.current = null;
  }, [isSending]);

  const button = (side: Side) => {
    const order = previewOrder(side, ticket);
    const price = ticket.prices.quote?.[side === "buy" ? "ask" : "bid"];
    const isOwn = isSending && feedback.side === side;
    return (
      <Button
        variant={side}
        size="large"
        className={styles.order}
        disabled={isSending || !source.connection || !order}
        aria-busy={isOwn || undefined}
        onKeyDown={ignoreRepeat}
        onClick={(event) => {
          if (isSecondOfDoubleClick(event)) return;
          // After the mouse, a key that is hit by chance must not press the button once more.
          if (event.detail > 0) event.currentTarget.blur();
          else pressed.current = event.currentTarget;
          onOrder(side);
        }}
      >
        <span className={styles.side}>{isOwn ? "…" : t(side === "buy" ? "trade.buy" : "trade.sell")}</span>
        <span className={styles.price}>{price === undefined ? "—" : price.toFixed(ticket.terms.digits)}</span>
        <span className={styles.size}>
          {order ? `${formatLot(order.volume)} Lot` : "—"}
          {order && order.risk !== null && ` · −${order.risk.toFixed(2)}`}
        </span>
      </Button>
    );
  };
  return (
    <div className={styles.buttons}>
      <p
        className={classes(styles.feedback, feedback.art === "error" && styles.error)}
        role={feedback.art === "error" ? "alert" : "status"}
      >
        {feedback.art === "success" && `✓ ${feedback.text}`}
        {feedback.art === "error" && `✗ ${feedback.text}`}
      </p>
      {button("sell")}
      {button("buy")}
    </div>
  );
}

/** A key that is held down presses the button again and again: that is one order. */
function ignoreRepeat(event: KeyboardEvent): void {
  if (event.repeat) event.preventDefault();
}

const isSecondOfDoubleClick = ({ detail }: MouseEvent) => detail > 1;
