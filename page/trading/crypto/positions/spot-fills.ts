import { isPositive } from "../../../state/numbers";
import type { SpotFill } from "../../../state/server/crypto-types";

/** What is held of a coin, and what it cost on average. */
export interface SpotHolding {
  /** Coins. */
  position: number;
  /** What was paid for them. */
  costBasis: number;
  avgEntry: number;
  /** Won or lost by what was sold. */
  realizedPnl: number;
  /** Fills whose fee was paid in a third currency: it is left out. */
  unaccountedFees: number;
}

export interface PricedSpotHolding extends SpotHolding {
  price: number;
  marketValue: number;
  unrealizedPnl: number;
  unrealizedPct: number;
}

const FILL_EPSILON = 1e-12;

/** Reads the fills in the order in which they come: the oldest first. */
export function computeSpotFillPosition(fills: readonly SpotFill[]): SpotHolding {
  let held = 0;
  let cost = 0;
  let realizedPnl = 0;
  let unaccountedFees = 0;
  for (const fill of fills) {
    const { side, price, baseAmount } = fill;
    if (!Number.isFinite(price) || !isPositive(baseAmount)) continue;
    const quote = Number.isFinite(fill.quoteCost) ? (fill.quoteCost as number) : price * baseAmount;
    const { inBase, inQuote, isOther } = feeOf(fill);
    if (isOther) unaccountedFees += 1;
    if (side === "buy") {
      held += Math.max(0, baseAmount - inBase);
      cost += quote + inQuote;
    } else {
      const sold = baseAmount + inBase;
      const average = held > FILL_EPSILON ? cost / held : 0;
      // Coins that came in without a purchase have no price to compare with.
      const matched = Math.min(sold, held);
      realizedPnl += ((quote - inQuote) * matched) / sold - average * matched;
      held -= matched;
      cost = Math.max(0, cost - average * matched);
    }
    if (held <= FILL_EPSILON) {
      held = 0;
      cost = 0;
    }
  }
  return { position: held, costBasis: cost, avgEntry: held > 0 ? cost / held : 0, realizedPnl, unaccountedFees };
}

export function spotPositionWithPrice(fills: readonly SpotFill[], price: number): PricedSpotHolding {
  const holding = computeSpotFillPosition(fills);
  const { position, avgEntry, costBasis } = holding;
  const known = isPositive(price) ? price : 0;
  const unrealizedPnl = known > 0 ? (known - avgEntry) * position : 0;
  const unrealizedPct = costBasis > FILL_EPSILON ? (unrealizedPnl / costBasis) * 100 : 0;
  return { ...holding, price: known, marketValue: known * position, unrealizedPnl, unrealizedPct };
}

/** Two sources never agree on the last coins: fees, dust, the price of a moment. */
const SLACK = 1.05;

/** Exchanges list fills only so far back: where more is held than they tell of, nobody knows what it has cost. */
export const explains = ({ position }: Pick<SpotHolding, "position">, held: number): boolean =>
  held <= position * SLACK;

function feeOf({ feeCost, feeCurrency }: SpotFill) {
  const fee = isPositive(feeCost ?? 0) ? (feeCost as number) : 0;
  return {
    inBase: feeCurrency === "base" ? fee : 0,
    inQuote: feeCurrency === "quote" ? fee : 0,
    isOther: fee > 0 && feeCurrency !== "base" && feeCurrency !== "quote",
  };
}
