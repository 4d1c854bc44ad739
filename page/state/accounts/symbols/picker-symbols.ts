import type { BrokerSymbol, Connection, SymbolBinding } from "../../types";
import { loadConnections } from "../connections";
import { loadSymbols } from "./symbol-lists";

/** Rows shown per connection. */
export const SYMBOL_PICKER_MAX_ROWS = 60;

export interface SymbolPick extends SymbolBinding {
  symbol: string;
}

export interface PickerGroup {
  connection: Connection;
  /** The first matches only. */
  rows: readonly BrokerSymbol[];
  /** There may be more matches than rows. */
  cut: boolean;
}

type SymbolLists = Map<string, readonly BrokerSymbol[]>;

/**
 * Finds the connections anew and fills in their symbols, one after the other; ends after the current step when
 * `isCurrent` says so. A list that failed is asked for again at the next run.
 */
export async function fillSymbolLists(
  lists: SymbolLists,
  isCurrent: () => boolean,
  onChange: (connections: readonly Connection[]) => void,
): Promise<void> {
  const connections = await loadConnections();
  if (!isCurrent()) return;
  onChange(connections);
  for (const { id } of connections) {
    const { symbols, error } = await loadSymbols(id);
    if (!isCurrent()) return;
    if (error !== null || lists.get(id) === symbols) continue;
    lists.set(id, symbols);
    onChange(connections);
  }
}

export const pickerQuery = (search: string) => search.trim().toUpperCase();

export function filterPickerSymbols(
  connections: readonly Connection[],
  lists: SymbolLists,
  query: string,
): PickerGroup[] {
  return connections.map((connection) => {
    const symbols = lists.get(connection.id) ?? [];
    const rows: BrokerSymbol[] = [];
    for (const symbol of symbols) {
      if (rows.length === SYMBOL_PICKER_MAX_ROWS) break;
      if (!query || includes(symbol.name, query) || includes(symbol.description, query)) rows.push(symbol);
    }
    return { connection, rows, cut: rows.length === SYMBOL_PICKER_MAX_ROWS && symbols.length > rows.length };
  });
}

/** The first symbol of that very name, in the order of the connections. */
export function findPickerSymbol(
  connections: readonly Connection[],
  lists: SymbolLists,
  query: string,
): SymbolPick | null {
  for (const connection of connections) {
    const symbol = lists.get(connection.id)?.find(({ name }) => name.toUpperCase() === query);
    if (symbol) return pickOf(connection, symbol);
  }
  return null;
}

export const pickOf = ({ id, label, platform }: Connection, { name }: BrokerSymbol): SymbolPick => ({
  connectionId: id,
  broker: label,
  platform,
  symbol: name,
});

const includes = (text: string | undefined, query: string) => text?.toUpperCase().includes(query) ?? false;
