import { loadSymbols, SymbolListsStore } from "../../../state/accounts/symbols/symbol-lists";
import { symbolRoot } from "../../../state/accounts/symbols/symbol-root";
import { finiteOrNull, positiveOrNull } from "../../../state/numbers";
import type { BrokerSymbol } from "../../../state/types";
import { symbolDigits } from "./symbol-maths";

/** "missing" from a list that was read is fine, and the defaults hold; "unavailable" means that nobody could tell. */
export type SymbolLookup = { art: "ok"; record: BrokerSymbol } | { art: "missing" | "unavailable" };

type List = ReadonlyMap<string, BrokerSymbol>;

/** The symbol as its account's own broker describes it: the rules of another account would resize an order. */
export async function findSymbolRecord(connectionId: string, symbol: string): Promise<SymbolLookup> {
  const { symbols, error } = await loadSymbols(connectionId);
  if (error !== null) return { art: "unavailable" };
  const list = byName(symbols);
  const record = list.get(symbol) ?? list.get(symbol.toUpperCase());
  return record ? { art: "ok", record } : { art: "missing" };
}

/**
 * For a new order. Of an account whose bridge runs elsewhere only names and prices are known. Most brokers agree on the
 * volumes of a symbol, and a guess that is too strict is refused by none.
 */
export const withVolumes = (record: BrokerSymbol, symbol: string): BrokerSymbol =>
  positiveOrNull(record.volume_min) ? record : { ...record, ...volumesElsewhere(symbol) };

function volumesElsewhere(symbol: string): Partial<BrokerSymbol> {
  const root = symbolRoot(symbol);
  const records = [...SymbolListsStore.getState().lists.values()].flatMap(({ symbols }) =>
    symbols.filter(({ name, volume_min }) => positiveOrNull(volume_min) && symbolRoot(name) === root),
  );
  if (root === "" || records.length === 0) return {};
  const known = (field: "volume_min" | "volume_step" | "volume_max") =>
    records.flatMap((record) => positiveOrNull(record[field]) ?? []);
  const most = known("volume_max");
  return {
    volume_min: Math.max(...known("volume_min")),
    volume_step: Math.max(0, ...known("volume_step")),
    ...(most.length > 0 && { volume_max: Math.min(...most) }),
  };
}

const listsByName = new WeakMap<readonly BrokerSymbol[], List>();

/** Under its own name and, where free, under the upper-case one: panels may show either. */
function byName(symbols: readonly BrokerSymbol[]): List {
  const known = listsByName.get(symbols);
  if (known) return known;
  const list = new Map(symbols.map((symbol) => [symbol.name, symbol]));
  for (const symbol of symbols) {
    const upper = symbol.name.toUpperCase();
    if (!list.has(upper)) list.set(upper, symbol);
  }
  listsByName.set(symbols, list);
  return list;
}

/** What a record says about stops and volumes; 0 where it says nothing. */
export interface SymbolTerms {
  digits: number;
  /** The nearest that a stop may lie to the market. */
  stopDistance: number;
  volumeMin: number;
  volumeStep: number;
  volumeMax: number;
}

export function symbolTerms(
  record: BrokerSymbol | null | undefined,
  symbol: string,
  otherwiseDigits = symbolDigits(symbol),
): SymbolTerms {
  const digits = finiteOrNull(record?.digits) ?? otherwiseDigits;
  const point = positiveOrNull(record?.point) ?? 10 ** -digits;
  return {
    digits,
    stopDistance: (positiveOrNull(record?.stops_level) ?? 0) * point,
    volumeMin: positiveOrNull(record?.volume_min) ?? 0,
    volumeStep: positiveOrNull(record?.volume_step) ?? 0,
    volumeMax: positiveOrNull(record?.volume_max) ?? 0,
  };
}
