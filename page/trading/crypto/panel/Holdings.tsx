import { isNearer } from "../../../state/numbers";
import { useT } from "../../../texts";
import { formatChange, formatMoney, formatPrice, formatProfit } from "../../../ui";
import { plainNumber } from "../../../ui/decimal";
import { floorToStep, withoutDust } from "../decimal-text";
import { pairDigits } from "../figures";
import { explains, spotPositionWithPrice } from "../positions/spot-fills";
import styles from "./CryptoPanel.module.css";
import { baseCoinOf } from "./crypto-ticket";
import { Figures } from "./Figures";
import { type CryptoSource, useTicket } from "./order-desk";
import { useHoldings } from "./use-pair-data";

const CENT = 0.01;

/** Shows how much of the coin the user holds, and the average price at which the user bought it. */
export function Holdings({ source }: { source: CryptoSource }) {
  const t = useT();
  const { exchange, pair, mid, rule, positions } = useTicket(source);
  const answer = useHoldings(exchange, pair);
  const holding = answer && spotPositionWithPrice(answer.fills, mid ?? 0);
  const assets = positions?.spot?.assets;
  if (!assets || !holding || !(holding.position > 0)) return null;
  const { avgEntry, unrealizedPct, realizedPnl } = holding;
  const asset = assets.find(({ coin }) => coin === baseCoinOf(source));
  const available = asset?.available ?? 0;
  // `available` lacks the coins that are reserved by open orders, but `valueUsdt` includes them. While no price is known,
  // assume that the fills add up to all coins.
  const total = mid ? (asset?.valueUsdt ?? 0) / mid : holding.position;
  // The two numbers also differ slightly because the price changes and the value is rounded to cents.
  const hasReserved = total > available * 1.01 + (mid ? CENT / mid : 0);
  const held = hasReserved ? total : available;
  const isExplained = explains(holding, held);
  // Usually show `available`, because the sum of the fills is too large if the exchange doesn't report its fees. But while
  // open orders reserve coins, show that sum, because `total` changes slightly with the price.
  const position = hasReserved && isNearer(holding.position, total, total * 0.05) ? holding.position : held;
  // Right after the first purchase, the account's list can still lack the coin. Then show nothing instead of 0 coins.
  if (position === 0) return null;
  const isPriced = mid !== null;
  const result = isPriced && isExplained ? (mid - avgEntry) * position : null;
  const price = (value: number | null) => formatPrice(value, Math.max(2, pairDigits(rule, value ?? 0)));
  return (
    <div className={styles.box}>
      <h3>
        {t("cryptoTrade.holdings.title")} {shortened(position)} {baseCoinOf(source)}
      </h3>
      <Figures
        isWide
        of={[
          { label: t("cryptoTrade.holdings.avgEntry"), value: price(isExplained ? avgEntry : null) },
          { label: t("cryptoTrade.holdings.price"), value: price(mid) },
          { label: t("cryptoTrade.holdings.value"), value: isPriced ? `${formatMoney(mid * position)} USDT` : "—" },
          {
            label: t("cryptoTrade.holdings.open"),
            value: result === null ? "—" : `${formatProfit(result)} USDT (${formatChange(unrealizedPct, 2)})`,
            result,
          },
          ...(realizedPnl === 0 || !isExplained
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

/**
 * Shortens a number of coins to four significant digits. Rounds down, because the exchange rejects the sale of more coins
 * than the user holds.
 */
function shortened(coins: number): string {
  const exact = withoutDust(coins);
  const step = Number(`1e${Math.floor(Math.log10(exact)) - 3}`);
  return plainNumber(floorToStep(exact, step));
}
