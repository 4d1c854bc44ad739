import { recordsOf } from "../../../../src/page-api/is-record";
import { decimalsOf, isPositive } from "../../numbers";
import { normalizeTicks } from "../../prices/ticks-normalize";
import type { ServerTicks } from "../../server/bridge-routes";
import { quoteKey } from "../mt-position";

/**
 * A price of 1.10 arrives as 1.1, so it seems to have only one decimal. Depending on the symbol, this happens with one
 * price in ten, or even one in two. After this many different prices, the last decimal has almost certainly been seen.
 */
const ENOUGH_PRICES = 8;

export interface ShownDecimals {
  decimals: number;
  /** True if enough different prices were seen to know that there are no more decimals. */
  isSure: boolean;
}

/**
 * Usual price steps of indices, shares, futures and bonds. If the true step is smaller, the broker still accepts prices
 * that fit a usual step.
 */
const USUAL_STEPS = [5, 1, 0.5, 0.25, 0.1, 0.05, 1 / 32, 0.02, 1 / 64, 0.005, 0.0005, 0.00005];

const known = new Map<string, { decimals: number; step: number; prices: Set<number> }>();

/** Returns how many decimals the account's prices of a symbol have. Use this if the account doesn't send the number. */
export function shownDecimals(connectionId: string, symbol: string): ShownDecimals {
  const { decimals = 0, prices } = known.get(quoteKey(connectionId, symbol)) ?? {};
  return { decimals, isSure: prices !== undefined && prices.size >= ENOUGH_PRICES };
}

/** Returns the largest usual step that fits all prices seen so far. Returns 0 if there is none. */
export const shownStep = (connectionId: string, symbol: string): number =>
  known.get(quoteKey(connectionId, symbol))?.step ?? 0;

export function notePrices(connectionId: string, symbol: string, ...shown: readonly number[]): void {
  if (shown.length === 0) return;
  const key = quoteKey(connectionId, symbol);
  const last = known.get(key) ?? { decimals: 0, step: Number.POSITIVE_INFINITY, prices: new Set() };
  // Collect the prices in a set, so that a repeated price counts only once: it says nothing new about the decimals.
  for (const price of shown) if (last.prices.size < ENOUGH_PRICES) last.prices.add(price);
  // Round the quotient, because most of these steps aren't exact as binary fractions.
  const fits = (step: number) =>
    step <= last.step && shown.every((price) => Number.isInteger(Number((price / step).toFixed(6))));
  known.set(key, {
    ...last,
    decimals: Math.max(last.decimals, ...shown.map(decimalsOf)),
    step: USUAL_STEPS.find(fits) ?? 0,
  });
}

/**
 * Remembers the prices that an account has sent, to find out how many decimals its prices have. `ticks` contains the
 * bid and ask prices of the account's symbols, and `held` its open positions.
 */
export function noteShownPrices(
  connectionId: string | undefined,
  ticks: ServerTicks | null | undefined,
  held: unknown,
) {
  if (!connectionId) return;
  for (const [symbol, { bid, ask }] of normalizeTicks(ticks)) notePrices(connectionId, symbol, bid, ask);
  for (const { symbol, currentPrice } of recordsOf(held))
    if (typeof symbol === "string" && isPositive(currentPrice)) notePrices(connectionId, symbol, currentPrice);
}

export const forgetShownPrices = (): void => known.clear();
