import type { CryptoPosition } from "../../../state/server/crypto-types";
import { useT } from "../../../texts";
import { classes, formatMoney, formatPrice, formatProfit } from "../../../ui";
import { formatLeverage } from "../figures";
import { allPositions, livePositionPnl, totalMargin, totalUnrealizedPnl } from "../positions/position-figures";
import styles from "./CryptoPanel.module.css";
import { colourOf, Figures } from "./Figures";
import { type CryptoSource, useTicket } from "./order-desk";

/** Shows the futures account. For the panel's pair, the profit or loss is calculated with the current price. */
export function FuturesAccount({ source }: { source: CryptoSource }) {
  const t = useT();
  const { account, positions, pair, mark } = useTicket(source);
  if (!account) return null;
  const { maxOpenUsdt, availableUsdt, usdtEquity, unrealizedPL } = account;
  const open = allPositions(positions);
  const margin = totalMargin(open);
  const result = totalUnrealizedPnl(open, pair, mark) ?? unrealizedPL ?? null;
  const balance = usdtEquity === undefined || unrealizedPL === undefined ? null : usdtEquity - unrealizedPL;
  return (
    <Figures
      of={[
        { label: t("cryptoTrade.available"), value: formatMoney(maxOpenUsdt ?? availableUsdt) },
        ...(margin === null
          ? []
          : [
              {
                label: t("cryptoTrade.marginUsed"),
                value: margin === "unknown" ? "—" : formatMoney(margin),
                isSpare: true,
              },
            ]),
        {
          label: t("cryptoTrade.guthaben"),
          value: formatMoney(balance),
          title: t("cryptoTrade.guthabenHint"),
          isSpare: true,
        },
        { label: t("cryptoTrade.equity"), value: formatMoney(usdtEquity), isSpare: true },
        { label: t("cryptoTrade.upl"), value: formatProfit(result), result },
      ]}
    />
  );
}

/** Returns the open positions of the panel's pair. */
export const positionsOf = ({ positions, pair }: Pick<CryptoSource, "positions" | "pair">): CryptoPosition[] =>
  positions?.futures?.positions.filter(({ symbol }) => symbol === pair) ?? [];

/** Shows the open positions of the pair, so that the user doesn't overlook them when placing another order. */
export function ExistingPositions({ source }: { source: CryptoSource }) {
  const t = useT();
  const { mark, rule } = useTicket(source);
  const open = positionsOf(source);
  if (open.length === 0) return null;
  return (
    <div className={classes(styles.box, styles.existing)}>
      <h3 className={styles.spare}>{t("cryptoTrade.existingPosition")}</h3>
      {open.map((position) => {
        const { holdSide, size, leverage, openPriceAvg, marginSize = Number.NaN } = position;
        const result = livePositionPnl(position, mark);
        return (
          <div key={holdSide}>
            <div className={styles.line}>
              <b className={colourOf(holdSide === "long" ? 1 : -1)}>
                {t(`trade.sltp.${holdSide}`)} {size}
              </b>
              <span className={colourOf(result)}>{formatProfit(result)}</span>
            </div>
            <div className={classes(styles.note, styles.spare)}>
              {formatLeverage(leverage)}× · {t("positions.entry")} {formatPrice(openPriceAvg, rule?.pricePrecision)} ·{" "}
              {t("cryptoTrade.marginUsed")} {marginSize >= 0 ? formatMoney(marginSize) : "—"}
            </div>
          </div>
        );
      })}
    </div>
  );
}
