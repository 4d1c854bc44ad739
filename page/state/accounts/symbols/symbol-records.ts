import { decimalsOf, positiveOrNull, roundToDigits } from "../../numbers";
import type { BrokerSymbol } from "../../types";
import { instrumentOf } from "./instrument";
import { shownDecimals, shownStep } from "./shown-decimals";
import { loadSymbols, SymbolListsStore } from "./symbol-lists";

/** "missing" from a list that was read is fine, and the defaults hold; "unavailable" means that nobody could tell. */
export type SymbolLookup = { art: "ok"; record: BrokerSymbol } | { art: "missing" | "unavailable" };

/** The symbol as its account's own broker describes it: the rules of another account would resize an order. */
export async function findSymbolRecord(connectionId: string, symbol: string): Promise<SymbolLookup> {
  const { symbols, error } = await loadSymbols(connectionId);
  if (error !== null) return { art: "unavailable" };
  const record = recordIn(symbols, symbol);
  return record ? { art: "ok", record } : { art: "missing" };
}

/** Null, too, while the account's list hasn't been read. */
export const knownSymbolRecord = (connectionId: string, symbol: string): BrokerSymbol | null =>
  recordIn(SymbolListsStore.getState().lists.get(connectionId)?.symbols ?? [], symbol);

export function recordIn(symbols: readonly BrokerSymbol[], symbol: string): BrokerSymbol | null {
  const list = byName(symbols);
  return list.get(symbol) ?? list.get(symbol.toUpperCase()) ?? null;
}

/** Under another name. Longer ones stand for smaller lots or a future: GOLDmicro, US30_DEC26. */
export const sameMarketIn = (symbols: readonly BrokerSymbol[], symbol: string): BrokerSymbol | undefined =>
  byMarket(symbols)
    .get(instrumentOf(symbol).own)
    ?.reduce((shortest, each) => (each.name.length < shortest.name.length ? each : shortest));

function recordsElsewhere(symbol: string): BrokerSymbol[] {
  const { own } = instrumentOf(symbol);
  return [...SymbolListsStore.getState().lists.values()].flatMap(({ symbols }) => byMarket(symbols).get(own) ?? []);
}

/** Where no other account has the symbol. */
const USUAL_STEP_OF_INDEX = 0.1;

/**
 * Most brokers agree on the steps of a symbol. A least or largest lot is never lent: an order would be raised to what
 * nobody has asked for.
 */
function likelyStep(symbol: string): number {
  const lent = Math.max(0, ...recordsElsewhere(symbol).map(({ volume_step }) => positiveOrNull(volume_step) ?? 0));
  return lent || (instrumentOf(symbol).kind === "index" ? USUAL_STEP_OF_INDEX : 0);
}

/** Under its own name and, where free, under the upper-case one: panels may show either. */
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

/** A list has thousands of symbols, and one is looked up at each move of a level that is dragged. */
function oncePerList<T>(index: (symbols: readonly BrokerSymbol[]) => T): typeof index {
  const known = new WeakMap<readonly BrokerSymbol[], T>();
  return (symbols) => {
    const made = known.get(symbols) ?? index(symbols);
    known.set(symbols, made);
    return made;
  };
}

/** What a record says about prices, stops and volumes; 0 where it says nothing. */
export interface SymbolTerms extends PriceGrid {
  pip: number;
  /** The nearest that a stop may lie to the market. */
  stopDistance: number;
  volumeMin: number;
  volumeStep: number;
  volumeMax: number;
  /** For lots that the terminal works out, where the account itself may not have told its step. */
  likelyStep: number;
}

export interface PriceGrid {
  digits: number;
  /** Coarser than the digits on many indices. */
  priceStep: number;
}

/** No broker's prices jump by more than this share of themselves: a larger step is a mistake, and would move stops far. */
const LARGEST_STEP = 0.01;

/** As the broker takes prices of the symbol: what lies between two steps is refused. */
export function toPriceStep(price: number, { digits, priceStep }: PriceGrid, round = Math.round): number {
  const byDigits = 10 ** -digits;
  const step = priceStep > byDigits && priceStep <= price * LARGEST_STEP ? priceStep : byDigits;
  // The dust of the division must not make another step of it.
  return roundToDigits(round(Number((price / step).toFixed(6))) * step, digits);
}

/** The one place that knows where an account takes the prices of a symbol, whoever sends them. */
export function symbolTerms(
  record: BrokerSymbol | null | undefined,
  symbol: string,
  connectionId: string | null,
): SymbolTerms {
  const point = positiveOrNull(record?.point);
  // A record without details says 0, too.
  const digits = positiveOrNull(record?.digits) ?? (point !== null && point >= 1 ? 0 : null);
  const grid =
    digits === null
      ? likelyGrid(symbol, connectionId)
      : { digits, priceStep: positiveOrNull(record?.trade_tick_size) ?? 0 };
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
 * Of an account whose bridge runs elsewhere only names and prices are known. A stop finer than its prices is refused: it
 * has as many decimals as they have, and the coarsest step of the symbol at other accounts, or else the one that its own
 * prices take. Its name alone counts only until one of them has told.
 */
function likelyGrid(symbol: string, connectionId: string | null): PriceGrid {
  const shown = connectionId === null ? { decimals: 0, isSure: false } : shownDecimals(connectionId, symbol);
  const lent = Math.max(
    0,
    ...recordsElsewhere(symbol).map(
      ({ trade_tick_size, point }) => positiveOrNull(trade_tick_size) ?? positiveOrNull(point) ?? 0,
    ),
  );
  // The account's own prices may lie between such steps.
  const lentStep = shown.decimals > decimalsOf(lent) ? 0 : lent;
  // A few prices of gold are whole by chance.
  const { kind, digits } = instrumentOf(symbol);
  const isTold = connectionId !== null && (shown.isSure || (lent === 0 && kind === "index"));
  const byName = lentStep > 0 ? decimalsOf(lentStep) : digits;
  return {
    digits: shown.isSure ? shown.decimals : Math.max(byName, shown.decimals),
    priceStep: Math.max(lentStep, isTold ? shownStep(connectionId, symbol) : 0),
  };
}
