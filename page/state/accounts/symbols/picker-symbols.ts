import type { BrokerSymbol, Connection, SymbolBinding } from "../../types";
import { loadConnections } from "../connections";
import { instrumentOf, isUsualName, listedName } from "./instrument";
import { loadSymbols } from "./symbol-lists";
import { sameMarketIn } from "./symbol-records";
import { wellKnownDescription } from "./well-known-description";

/** The maximum number of rows for each connection. */
export const SYMBOL_PICKER_MAX_ROWS = 60;

export interface SymbolPick extends SymbolBinding {
  symbol: string;
}

export interface PickerGroup {
  connection: Connection;
  /** The connection's symbols that match the search, but at most `SYMBOL_PICKER_MAX_ROWS`. */
  rows: readonly BrokerSymbol[];
  /** True if there may be more matches than rows. */
  cut: boolean;
}

type SymbolLists = Map<string, readonly BrokerSymbol[]>;

/**
 * Loads the connections again, and then their symbol lists, one after the other. Stops as soon as `isCurrent` returns
 * false. A list that couldn't be loaded is requested again at the next call.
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

/**
 * Returns the symbols that the search finds. The account that the user trades with comes first: who clicks on the first
 * match without reading its heading must not send the next order to another account.
 */
export function filterPickerSymbols(
  connections: readonly Connection[],
  lists: SymbolLists,
  query: string,
  accountId: string | null,
): PickerGroup[] {
  const listed = listedName(query);
  const isFound = ({ name, description }: BrokerSymbol) =>
    !query ||
    includes(name, listed) ||
    [name, description, wellKnownDescription(name)].some((text) => includes(text, query));
  const groups = connections.map((connection) => {
    const symbols = lists.get(connection.id) ?? [];
    const rows: BrokerSymbol[] = [];
    for (const symbol of symbols) {
      if (rows.length === SYMBOL_PICKER_MAX_ROWS) break;
      if (isFound(symbol)) rows.push(symbol);
    }
    return { connection, rows, cut: rows.length === SYMBOL_PICKER_MAX_ROWS && symbols.length > rows.length };
  });
  // Look at the found symbol, too: "eur" alone could also be the name of a coin.
  const found = groups.find(({ connection }) => connection.id === accountId)?.rows[0];
  const own = ownConnection(connections, accountId, [query, found?.name ?? query]);
  return groups.toSorted((a, b) => Number(b.connection === own) - Number(a.connection === own));
}

/**
 * Returns the symbol with exactly this name, otherwise the only symbol that the search finds. If several connections
 * have the symbol, the one with `accountId` is used, and otherwise the first one. `accountId` is the account that the
 * user trades with. Without it, the next order could go to an account that the user doesn't expect.
 */
export function findPickerSymbol(
  connections: readonly Connection[],
  lists: SymbolLists,
  query: string,
  accountId: string | null,
): SymbolPick | null {
  const own = ownConnection(connections, accountId, [query]);
  const ordered = connections.toSorted((a, b) => Number(b === own) - Number(a === own));
  for (const connection of ordered) {
    const list = lists.get(connection.id) ?? [];
    // The account may write GOLD as XAUUSD, or EURUSD as EURUSD.m, while another account has exactly this name.
    const isUsual = connection === own && isUsualName(query);
    const symbol = list.find(({ name }) => name.toUpperCase() === query) ?? (isUsual && sameMarketIn(list, query));
    if (symbol) return pickOf(connection, symbol);
  }
  const [first, ...others] = filterPickerSymbols(connections, lists, query, accountId).flatMap(({ connection, rows }) =>
    rows.map((symbol) => pickOf(connection, symbol)),
  );
  return first && others.every(({ symbol }) => symbol === first.symbol) ? first : null;
}

/** Returns the connection with `accountId`, if the user looks for these symbols there. */
function ownConnection(connections: readonly Connection[], accountId: string | null, symbols: readonly string[]) {
  // Some exchanges also list gold and currencies, but a user with a MetaTrader account looks for them there.
  const isCoin = symbols.every((symbol) => [null, "coin"].includes(instrumentOf(symbol).kind));
  return connections.find(({ id, platform }) => id === accountId && (isCoin || platform !== "crypto"));
}

export const pickOf = ({ id, label, platform }: Connection, { name }: BrokerSymbol): SymbolPick => ({
  connectionId: id,
  broker: label,
  platform,
  symbol: name,
});

const includes = (text: string | undefined, query: string) => text?.toUpperCase().includes(query) ?? false;
