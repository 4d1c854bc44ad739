import { type KeyboardEvent, type MouseEvent, useEffect, useRef } from "react";
import { usePanelFits } from "../../controls/panel-fit";
import { useT } from "../../texts";
import { Button, formatLots, formatPrice, formatProfit, ToastsOf } from "../../ui";
import { CommandsStore, runningAt } from "../commands/register";
import styles from "./OrderButtons.module.css";
import { checkOrder, previewOrder } from "./order-ticket";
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
  const { connection, symbol } = source;
  const running = CommandsStore((state) => connection && runningAt(state, { account: connection.id, symbol }));
  const isSending = Boolean(running);
  const hasRoom = usePanelFits();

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
    const isOwn = running?.side === side;
    const isOff = isSending || !connection || !order || !hasRoom;
    const whyOff = () => {
      if (!connection) return "trade.connectionMissing";
      if (isSending) return "trade.orderRunning";
      if (!hasRoom) return "trade.panelTooSmall";
      const checked = checkOrder(side, ticket);
      return "fault" in checked && checked.fault ? checked.fault : "trade.lotMissing";
    };
    return (
      <Button
        variant={side}
        size="large"
        className={styles.order}
        disabled={isOff}
        {...(isOff && { title: t(whyOff()) })}
        busy={isOwn}
        onKeyDown={ignoreRepeat}
        onClick={(event) => {
          if (isSecondOfDoubleClick(event)) return;
          // After the mouse, a key that is hit by chance must not press the button once more.
          if (event.detail > 0) event.currentTarget.blur();
          else pressed.current = event.currentTarget;
          onOrder(side);
        }}
      >
        <span className={styles.side}>{t(side === "buy" ? "trade.buy" : "trade.sell")}</span>
        <span className={styles.price}>{formatPrice(price, ticket.terms.digits)}</span>
        <span className={styles.size}>
          {formatLots(order?.volume)}
          {order && <span className={styles.unit}> Lot</span>}
          {order && order.risk !== null && ` · ${formatProfit(-order.risk)}`}
        </span>
      </Button>
    );
  };
  return (
    <div className={styles.buttons}>
      <ToastsOf place={panelId} closeLabel={t("common.close")} className={styles.feedback} />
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
