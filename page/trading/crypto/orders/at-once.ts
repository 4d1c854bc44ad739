import { t } from "../../../texts";
import { marketOf, type PairPrices } from "../positions/pair-prices";

/** Whether the market would take a limit order at once, in place of letting it wait there; null while nobody can say. */
export function fillsAtOnce(buys: boolean, limit: number, prices: PairPrices): boolean | null {
  const market = marketOf(prices);
  if (market === null) return null;
  return buys ? limit >= market : limit <= market;
}

/** For whoever is asked whether the order may go there. */
export const atOnceText = (isAtOnce: boolean | null): string =>
  isAtOnce === false ? "" : t(isAtOnce ? "chartOrder.sofort" : "chartOrder.vielleichtSofort");
