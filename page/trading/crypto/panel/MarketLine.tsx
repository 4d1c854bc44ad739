import { isBitgetExchange } from "../../../feeds/catalogue";
import { useT } from "../../../texts";
import { classes, formatPrice, Notice } from "../../../ui";
import styles from "./CryptoPanel.module.css";
import { type CryptoSource, useTicket } from "./order-desk";

/** Shows the current price with its source, and a notice if the account is read-only. */
export function MarketLine({ source }: { source: CryptoSource }) {
  const t = useT();
  const { exchange, mid, rule, exchangeName } = useTicket(source);
  // The price comes from Bitget, even if the pair is traded at another exchange.
  const priceSource = isBitgetExchange(exchange) ? exchangeName : "Bitget";
  return (
    <>
      <div className={classes(styles.line, styles.spare)}>
        <span className={styles.note}>
          {t("trade.priceLabel")} · {mid === null ? t("trade.priceWaiting") : priceSource}
        </span>
        <b>{formatPrice(mid, rule?.pricePrecision)}</b>
      </div>
      {source.positions?.nurLesen === true && <Notice tone="info">ℹ {t("cryptoTrade.utaNurLesen")}</Notice>}
    </>
  );
}
