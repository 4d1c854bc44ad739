import { recordsOf } from "../../../../src/page-api/is-record";
import { decimalsOf, isPositive } from "../../numbers";
import { normalizeTicks } from "../../prices/ticks-normalize";
import type { ServerTicks } from "../../server/bridge-routes";
import { quoteKey } from "../mt-position";

/** One price in ten ends in a 0, and one in two where prices move by quarters: by then the last decimal has shown. */
const ENOUGH_PRICES = 8;

export interface ShownDecimals {
  decimals: number;
  /** So many different prices were seen that the symbol has no more. */
  isSure: boolean;
}

const known = new Map<string, { decimals: number; prices: Set<number> }>();

/** How finely an account writes the prices of a symbol. For accounts that don't say where they take prices. */
export function shownDecimals(connectionId: string, symbol: string): ShownDecimals {
  const { decimals = 0, prices } = known.get(quoteKey(connectionId, symbol)) ?? {};
  return { decimals, isSure: prices !== undefined && prices.size >= ENOUGH_PRICES };
}

/** Those by which prices of indices and the like move; each that is too large is taken too. */
const USUAL_STEPS = [5, 1, 0.5, 0.25];

/** The largest usual step that leads from each price seen to the others; 0 for none. */
export function shownStep(connectionId: string, symbol: string): number {
  const prices = [...(known.get(quoteKey(connectionId, symbol))?.prices ?? [])];
  const fits = (step: number) => prices.every((price) => Number.isInteger(price / step));
  return prices.length === 0 ? 0 : (USUAL_STEPS.find(fits) ?? 0);
}

export function notePrices(connectionId: string, symbol: string, ...shown: readonly number[]): void {
  const key = quoteKey(connectionId, symbol);
  const last = known.get(key) ?? { decimals: 0, prices: new Set() };
  // A price that stands still tells nothing more, however often it comes.
  for (const price of shown) if (last.prices.size < ENOUGH_PRICES) last.prices.add(price);
  known.set(key, { ...last, decimals: Math.max(last.decimals, ...shown.map(decimalsOf)) });
}

/** All prices that an account's record in the server's answer or in a push of the bridge shows. */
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
