import { isPositive } from "../../../state/numbers";
import type { SpotFill } from "../../../state/server/crypto-types";

/** The amount of a coin that the user holds according to the fills, and its average price. */
export interface SpotHolding {
  /** The number of coins. */
  position: number;
  /** What the user has paid for these coins. */
  costBasis: number;
  avgEntry: number;
  /** The profit or loss from the coins that were sold. */
  realizedPnl: number;
  /** The number of fills whose fee was paid in a third currency. Such fees aren't included in the other figures. */
  unaccountedFees: number;
}

export interface PricedSpotHolding extends SpotHolding {
  price: number;
  marketValue: number;
  unrealizedPnl: number;
  unrealizedPct: number;
}

const FILL_EPSILON = 1e-12;

/** Calculates the held amount from a list of fills. The list must begin with the oldest fill. */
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
      // Coins that were transferred to the account have no purchase price. So don't count their sale as a profit.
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

/**
 * The list of fills counts as complete even if the user holds slightly more coins than the fills add up to, but at most
 * this many times as many. Fees and tiny leftover amounts cause such differences.
 */
const SLACK = 1.05;

/**
 * Returns true if the fills add up to all coins that the user holds (`held`). Exchanges list only the fills of a
 * limited time. If older fills are missing, the average price isn't known.
 */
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
