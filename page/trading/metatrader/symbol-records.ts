import { loadSymbols } from "../../state/accounts/broker-reads-symbols";
import { BrokerStore } from "../../state/accounts/broker-store";
import { positiveOrNull } from "../../state/numbers";
import type { BrokerSymbol } from "../../state/types";
import { symbolDigits } from "./symbol-maths";

/** "missing" from a list that was read is fine, and the defaults hold; "unavailable" means that nobody could tell. */
export type SymbolLookup = { art: "ok"; record: BrokerSymbol } | { art: "missing" | "unavailable" };

type List = ReadonlyMap<string, BrokerSymbol>;

/**
 * The symbols of each account as its own broker describes them: the rules of another account would resize an order.
 * A list is read once; one that can't be read is asked for again the next time.
 */
export class SymbolRecords {
  private readonly _lists = new Map<string, Promise<List | null>>();

  async find(connectionId: string, symbol: string): Promise<SymbolLookup> {
    const list = await this._listOf(connectionId);
    if (!list) return { art: "unavailable" };
    const record = list.get(symbol) ?? list.get(symbol.toUpperCase());
    return record ? { art: "ok", record } : { art: "missing" };
  }

  private _listOf(connectionId: string): Promise<List | null> {
    const { activeBroker, symbols } = BrokerStore.getState();
    if (activeBroker?.id === connectionId && symbols.length > 0) return Promise.resolve(byName(symbols));
    const known = this._lists.get(connectionId);
    if (known) return known;
    const load = loadSymbols(connectionId).then(
      ({ symbols: loaded, error }) => (error === null ? byName(loaded) : null),
      () => null,
    );
    this._lists.set(connectionId, load);
    void load.then((list) => list ?? this._lists.delete(connectionId));
    return load;
  }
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
  const digits = positiveOrNull(record?.digits) ?? otherwiseDigits;
  const point = positiveOrNull(record?.point) ?? 10 ** -digits;
  return {
    digits,
    stopDistance: (positiveOrNull(record?.stops_level) ?? 0) * point,
    volumeMin: positiveOrNull(record?.volume_min) ?? 0,
    volumeStep: positiveOrNull(record?.volume_step) ?? 0,
    volumeMax: positiveOrNull(record?.volume_max) ?? 0,
  };
}
