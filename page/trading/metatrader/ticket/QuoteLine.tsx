import { useT } from "../../../texts";
import { formatPrice } from "../../../ui";
import { midOf } from "./order-ticket";
import styles from "./QuoteLine.module.css";
import { type TicketSource, useTicket } from "./use-ticket";

export function QuoteLine({ source }: { source: TicketSource }) {
  const t = useT();
  const { prices, terms, isMarketClosed } = useTicket(source);
  const { quote } = prices;
  const spread = quote && Math.max(0, quote.ask - quote.bid);
  const ofNow = isMarketClosed ? "trade.marketClosed" : "trade.priceLive";
  const status = source.connection ? (quote ? ofNow : "trade.priceWaiting") : "trade.priceDemo";
  return (
    <div className={styles.line}>
      <span>
        {t("trade.priceLabel")} <b>{formatPrice(quote && midOf(quote), terms.digits)}</b> {t(status)}
      </span>
      <span>
        {t("trade.spread")} <b>{formatPrice(spread, terms.digits)}</b>
      </span>
    </div>
  );
}
