import { t } from "../../../texts";
import { marketOf, type PairPrices } from "../positions/pair-prices";

/** Returns true if the market would fill the limit order at once. Null if the market price isn't known. */
export function fillsAtOnce(buys: boolean, limit: number, prices: PairPrices): boolean | null {
  const market = marketOf(prices);
  if (market === null) return null;
  return buys ? limit >= market : limit <= market;
}

/** Returns a warning if the market will or may fill the order at once. Otherwise, returns an empty string. */
export const atOnceText = (isAtOnce: boolean | null): string =>
  isAtOnce === false ? "" : t(isAtOnce ? "chartOrder.sofort" : "chartOrder.vielleichtSofort");
