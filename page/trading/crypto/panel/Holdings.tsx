import { useT } from "../../../texts";
import { formatMoney, formatPercent, formatPrice, formatProfit } from "../../../ui";
import { spotPositionWithPrice } from "../positions/spot-fills";
import styles from "./CryptoPanel.module.css";
import { baseCoinOf, significant } from "./crypto-ticket";
import { Figures } from "./Figures";
import { type CryptoSource, useTicket } from "./order-desk";
import { useHoldings } from "./use-pair-data";

/** What is held of the coin, and what it cost on average. */
export function Holdings({ source }: { source: CryptoSource }) {
  const t = useT();
  const { exchange, pair, mid, rule } = useTicket(source);
  const answer = useHoldings(exchange, pair);
  const holding = answer && spotPositionWithPrice(answer.fills, mid ?? 0);
  if (!holding || !(holding.position > 0)) return null;
  const { position, avgEntry, marketValue, unrealizedPnl, unrealizedPct, realizedPnl } = holding;
  const isPriced = mid !== null;
  const digits = Math.max(2, rule?.pricePrecision ?? 2);
  return (
    <div className={styles.box}>
      <h3>
        {t("cryptoTrade.holdings.title")} {significant(position)} {baseCoinOf(source)}
      </h3>
      <Figures
        isWide
        of={[
          { label: t("cryptoTrade.holdings.avgEntry"), value: formatPrice(avgEntry, digits) },
          { label: t("cryptoTrade.holdings.price"), value: formatPrice(mid, digits) },
          { label: t("cryptoTrade.holdings.value"), value: isPriced ? `${formatMoney(marketValue)} USDT` : "—" },
          {
            label: t("cryptoTrade.holdings.open"),
            value: isPriced ? `${formatProfit(unrealizedPnl)} USDT (${formatPercent(unrealizedPct, 2)})` : "—",
            result: isPriced ? unrealizedPnl : null,
          },
          ...(realizedPnl === 0
            ? []
            : [
                {
                  label: t("cryptoTrade.holdings.realized"),
                  value: `${formatProfit(realizedPnl)} USDT`,
                  result: realizedPnl,
                },
              ]),
        ]}
      />
      {answer.fillsSupported === false && <p className={styles.note}>{t("cryptoTrade.holdings.noHistory")}</p>}
    </div>
  );
}
