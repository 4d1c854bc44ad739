import { t } from "../../../texts";
import { marketOf, type PairPrices } from "../positions/pair-prices";

/** Returns true if the market would fill the limit order at once. Null if the market price isn't known. */
export function fillsAtOnce(buys: boolean, limit: number, prices: PairPrices): boolean | null {
  const market = marketOf(prices);
  if (market === null) return null;
  return buys ? limit >= market : limit <= market;
}

/** Returns a warning for the question about an order. It is empty if the order wouldn't be filled at once. */
export const atOnceText = (isAtOnce: boolean | null): string =>
  isAtOnce === false ? "" : t(isAtOnce ? "chartOrder.sofort" : "chartOrder.vielleichtSofort");
