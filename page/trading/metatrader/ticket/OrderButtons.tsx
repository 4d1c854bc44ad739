import { usePanelFits } from "../../../controls/panel-fit";
import { noAccountText, useAccountsKnown } from "../../../state/accounts/accounts-known";
import { useT } from "../../../texts";
import { formatLots, formatPrice, formatProfit, ToastsOf } from "../../../ui";
import { CommandsStore, runningAt } from "../../commands/running-commands";
import { OrderButton } from "../../OrderButton";
import styles from "./OrderButtons.module.css";
import { checkOrder, previewOrder } from "./order-ticket";
import { type TicketSource, useTicket } from "./use-ticket";

type Side = "buy" | "sell";

export interface OrderButtonsProps {
  panelId: string;
  source: TicketSource;
  onOrder: (side: Side) => void;
}

/** The order buttons. Each one shows the price, the lots and the money at risk of the order that it sends. */
export function OrderButtons({ panelId, source, onOrder }: OrderButtonsProps) {
  const t = useT();
  const ticket = useTicket(source);
  const { connection, symbol } = source;
  const running = CommandsStore((state) => connection && runningAt(state, { account: connection.id, symbol }));
  const isSending = Boolean(running);
  const hasRoom = usePanelFits();
  const known = useAccountsKnown();

  const button = (side: Side) => {
    const order = previewOrder(side, ticket);
    const price = ticket.prices.quote?.[side === "buy" ? "ask" : "bid"];
    const isOwn = running?.side === side;
    const isOff = isSending || !connection || !order || !hasRoom || ticket.isMarketClosed;
    const whyOff = () => {
      if (!connection) return t(noAccountText(known, "trade.connectionMissing"));
      if (isSending) return t("trade.orderRunning");
      if (!hasRoom) return t("trade.panelTooSmall");
      const checked = checkOrder(side, ticket);
      return "fault" in checked ? t(checked.fault, checked.values) : undefined;
    };
    return (
      <OrderButton
        variant={side}
        disabled={isOff}
        {...(isOff && { title: whyOff() })}
        busy={isOwn}
        side={t(side === "buy" ? "trade.buy" : "trade.sell")}
        price={formatPrice(price, ticket.terms.digits)}
        size={
          <>
            {formatLots(order?.volume)}
            {order && <span className={styles.unit}> Lot</span>}
            {order && order.risk !== null && ` · ${formatProfit(-order.risk)}`}
          </>
        }
        onOrder={() => onOrder(side)}
      />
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
