import type { SwingLevels } from "../../../chart/swing-levels-store";
import { type SymbolTerms, toPriceStep } from "../../../state/accounts/symbols/symbol-records";
import type { BidAsk } from "../../../state/prices/ticks-normalize";
import type { TradeDirection } from "../ticket/ticket-forms";

/** How many pips a stop is placed behind the last swing. */
const SWING_PIPS = 5;

export interface SlSuggestion {
  price: number;
  art: "support" | "resistance";
}

/** Returns a stop just behind the last swing. Null if there is no swing, or if the price is already beyond the stop. */
export function suggestSl(
  direction: TradeDirection,
  { swingHigh, swingLow }: SwingLevels,
  price: number | null,
  pip: number,
): SlSuggestion | null {
  const gap = SWING_PIPS * pip;
  const known = price !== null && price > 0;
  if (direction === "long") {
    const support = swingLow !== null && swingLow > 0 ? swingLow - gap : 0;
    return support > 0 && (!known || support < price) ? { price: support, art: "support" } : null;
  }
  const resistance = swingHigh !== null && swingHigh > 0 ? swingHigh + gap : 0;
  return resistance > 0 && (!known || resistance > price) ? { price: resistance, art: "resistance" } : null;
}

const GUIDE_PIPS = 20;
/**
 * A stop that is closer to the price than this many spreads could be reached in seconds. Gold, for example, can fall by
 * two spreads at once.
 */
const GUIDE_SPREADS = 4;
/**
 * The distance of a stop from the price, as a share of the price. Used for cheap coins, because the distance in pips
 * would be larger than their price.
 */
const GUIDE_SHARE = 0.01;
/**
 * The least distance between the price and a suggested stop, as a share of the price. 20 pips alone aren't enough: for
 * gold, they are only 0.01 % of the price. The last swing can be just as close to the price, in any market. With such a
 * stop, an order that risks 1 % of the balance would have so many lots that it could need the account's whole margin.
 */
const GUIDE_LEAST_SHARE = 0.0008;

/**
 * Returns the prices at which the stop-loss lines appear, before the user drags them: behind the last swings, or at a
 * fixed distance from the price if the price isn't between the swings.
 */
export function firstGuideLines(
  { bid, ask }: BidAsk,
  { swingLow, swingHigh }: SwingLevels,
  terms: Pick<SymbolTerms, "digits" | "priceStep" | "pip" | "stopDistance">,
): { longSl: number; shortSl: number; isBehindSwings: boolean } {
  const mid = (bid + ask) / 2;
  const least = Math.max(GUIDE_SPREADS * Math.max(0, ask - bid) + terms.stopDistance, mid * GUIDE_LEAST_SHARE);
  const away = (pips: number) => {
    const distance = pips * terms.pip;
    return distance < mid ? distance : mid * GUIDE_SHARE;
  };
  const gap = away(SWING_PIPS);
  const fixed = Math.max(away(GUIDE_PIPS), least);
  const support = (swingLow ?? 0) - gap;
  const resistance = (swingHigh ?? 0) + gap;
  const hasSupport = support > 0 && support <= mid - gap;
  const hasResistance = resistance >= mid + gap;
  return {
    longSl: toPriceStep(hasSupport ? Math.min(support, mid - least) : mid - fixed, terms),
    shortSl: toPriceStep(hasResistance ? Math.max(resistance, mid + least) : mid + fixed, terms),
    isBehindSwings: hasSupport && hasResistance,
  };
}
