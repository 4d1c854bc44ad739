import { decimalsOf, positiveOrNull, roundToDigits } from "../../numbers";
import type { BrokerSymbol } from "../../types";
import { instrumentOf } from "./instrument";
import { shownDecimals, shownStep } from "./shown-decimals";
import { loadSymbols, SymbolListsStore } from "./symbol-lists";

/** "missing": the account's list doesn't contain the symbol. "unavailable": the list couldn't be loaded. */
export type SymbolLookup = { art: "ok"; record: BrokerSymbol } | { art: "missing" | "unavailable" };

/** Loads the symbol's record from the account itself: another account's rules would change the size of an order. */
export async function findSymbolRecord(connectionId: string, symbol: string): Promise<SymbolLookup> {
  const { symbols, error } = await loadSymbols(connectionId);
  if (error !== null) return { art: "unavailable" };
  const record = recordIn(symbols, symbol);
  return record ? { art: "ok", record } : { art: "missing" };
}

/** Returns null if the account's symbol list doesn't contain the symbol, or hasn't been loaded yet. */
export const knownSymbolRecord = (connectionId: string, symbol: string): BrokerSymbol | null =>
  recordIn(SymbolListsStore.getState().lists.get(connectionId)?.symbols ?? [], symbol);

export function recordIn(symbols: readonly BrokerSymbol[], symbol: string): BrokerSymbol | null {
  const list = byName(symbols);
  return list.get(symbol) ?? list.get(symbol.toUpperCase()) ?? null;
}

/**
 * Finds the symbol's market in a list that may use another name for it. If several names match, returns the shortest,
 * because the others can be special products: GOLDmicro has smaller lots, and US30_DEC26 is a future.
 */
export const sameMarketIn = (symbols: readonly BrokerSymbol[], symbol: string): BrokerSymbol | undefined =>
  byMarket(symbols)
    .get(instrumentOf(symbol).own)
    ?.reduce((shortest, each) => (each.name.length < shortest.name.length ? each : shortest));

function recordsElsewhere(symbol: string): BrokerSymbol[] {
  const { own } = instrumentOf(symbol);
  return [...SymbolListsStore.getState().lists.values()].flatMap(({ symbols }) => byMarket(symbols).get(own) ?? []);
}

/** The volume step of an index, in lots, if it isn't known from any account. */
const USUAL_STEP_OF_INDEX = 0.1;

/**
 * Returns the largest volume step that other accounts use for the symbol's market, because most brokers use the same
 * step. Never take over another account's minimum or maximum order size (`volume_min`, `volume_max`): an order could
 * become larger than the user wanted.
 */
function likelyStep(symbol: string): number {
  const lent = Math.max(0, ...recordsElsewhere(symbol).map(({ volume_step }) => positiveOrNull(volume_step) ?? 0));
  return lent || (instrumentOf(symbol).kind === "index" ? USUAL_STEP_OF_INDEX : 0);
}

/** Indexes a list by the symbols' names, and also by their names in upper case, because components may use either. */
const byName = oncePerList((symbols) => {
  const list = new Map(symbols.map((symbol) => [symbol.name, symbol]));
  for (const symbol of symbols) {
    const upper = symbol.name.toUpperCase();
    if (!list.has(upper)) list.set(upper, symbol);
  }
  return list;
});

const byMarket = oncePerList((symbols) => {
  const list = new Map<string, BrokerSymbol[]>();
  for (const symbol of symbols) {
    const { own } = instrumentOf(symbol.name, symbol);
    const known = list.get(own);
    if (known) known.push(symbol);
    else list.set(own, [symbol]);
  }
  return list;
});

/**
 * Builds the index of each list only once. A list has thousands of symbols, and is searched at every mouse move while
 * the user drags a price line.
 */
function oncePerList<T>(index: (symbols: readonly BrokerSymbol[]) => T): typeof index {
  const known = new WeakMap<readonly BrokerSymbol[], T>();
  return (symbols) => {
    const made = known.get(symbols) ?? index(symbols);
    known.set(symbols, made);
    return made;
  };
}

/** The rules of a symbol for prices, stops and volumes. 0 means unknown. */
export interface SymbolTerms extends PriceGrid {
  pip: number;
  /** The smallest difference that the broker allows between the price of a stop and the current price. */
  stopDistance: number;
  volumeMin: number;
  volumeStep: number;
  volumeMax: number;
  /** The volume step for calculated lots. Equals `volumeStep`, or the usual step for the market if that is unknown. */
  likelyStep: number;
}

export interface PriceGrid {
  digits: number;
  /** For many indices, this is larger than one unit of the last decimal. */
  priceStep: number;
}

/** A price step larger than this share of the price must be an error, and would move stops far away. */
const LARGEST_STEP = 0.01;

/** Rounds a price to the symbol's price step, because the broker rejects prices between two steps. */
export function toPriceStep(price: number, { digits, priceStep }: PriceGrid, round = Math.round): number {
  const byDigits = 10 ** -digits;
  const step = priceStep > byDigits && priceStep <= price * LARGEST_STEP ? priceStep : byDigits;
  // First remove the rounding error of the division. Otherwise, `round` could return a neighbouring price step.
  return roundToDigits(round(Number((price / step).toFixed(6))) * step, digits);
}

/** Returns the rules of a symbol in an account. Always use this function, so that all orders are rounded alike. */
export function symbolTerms(
  record: BrokerSymbol | null | undefined,
  symbol: string,
  connectionId: string | null,
): SymbolTerms {
  const point = positiveOrNull(record?.point);
  // `digits` can also be 0 because the account hasn't sent the symbol's details. Only a `point` (the unit of the last
  // decimal) of at least 1 proves that prices have no decimals.
  const digits = positiveOrNull(record?.digits) ?? (point !== null && point >= 1 ? 0 : null);
  const grid =
    digits === null
      ? likelyGrid(symbol, connectionId)
      : { digits, priceStep: positiveOrNull(record?.trade_tick_size) ?? stepOfPrices(symbol, connectionId, true) };
  const volumeStep = positiveOrNull(record?.volume_step) ?? 0;
  return {
    ...grid,
    pip: instrumentOf(symbol, { ...record, digits: grid.digits }).pip,
    stopDistance: (positiveOrNull(record?.stops_level) ?? 0) * (point ?? 10 ** -grid.digits),
    volumeMin: positiveOrNull(record?.volume_min) ?? 0,
    volumeStep,
    volumeMax: positiveOrNull(record?.volume_max) ?? 0,
    likelyStep: volumeStep || likelyStep(symbol),
  };
}

/**
 * Estimates the price rules of a symbol if the account hasn't sent them. That is the case for an account that only the
 * server can reach: only its symbols' names and prices are known.
 * - The decimals come from the account's own prices, because the broker would reject a stop with too many decimals.
 *   Until there are enough different prices, the decimals also depend on other accounts or on the symbol's name.
 * - The price step comes from other accounts with this symbol, and from the account's own prices.
 */
function likelyGrid(symbol: string, connectionId: string | null): PriceGrid {
  const shown = connectionId === null ? { decimals: 0, isSure: false } : shownDecimals(connectionId, symbol);
  const elsewhere = recordsElsewhere(symbol);
  const lent = Math.max(
    0,
    ...elsewhere.map(({ trade_tick_size, point }) => positiveOrNull(trade_tick_size) ?? positiveOrNull(point) ?? 0),
  );
  // Ignore the price step of other accounts if this account's prices have more decimals than the step.
  const lentStep = shown.decimals > decimalsOf(lent) ? 0 : lent;
  const byName = lentStep > 0 ? decimalsOf(lentStep) : instrumentOf(symbol).digits;
  return {
    digits: shown.isSure ? shown.decimals : Math.max(byName, shown.decimals),
    priceStep: Math.max(lentStep, stepOfPrices(symbol, connectionId, !elsewhere.some(hasPriceStep))),
  };
}

const hasPriceStep = ({ trade_tick_size }: BrokerSymbol) => positiveOrNull(trade_tick_size) !== null;

/**
 * Returns the price step that the account's own prices show, or 0 while the step isn't certain. The step is certain
 * only after many different prices, because a few gold prices may be whole numbers by chance. Exception: for an index
 * without another source (`isOnlySource`), a few prices are enough.
 */
function stepOfPrices(symbol: string, connectionId: string | null, isOnlySource: boolean): number {
  if (connectionId === null) return 0;
  const isTold = shownDecimals(connectionId, symbol).isSure || (isOnlySource && instrumentOf(symbol).kind === "index");
  return isTold ? shownStep(connectionId, symbol) : 0;
}
