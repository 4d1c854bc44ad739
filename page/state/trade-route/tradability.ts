import { cryptoCatalogueEntry, exchangeOfConnection, toExchangeSymbol } from "../accounts/symbols/crypto-catalogue";
import { isSymbolListComplete } from "../accounts/symbols/symbol-list-status";
import type { Connection } from "../types";

/** "unbekannt" is not "nein": the list may be missing or incomplete. */
export type Tradability = "ja" | "nein" | "unbekannt";

export type SymbolsByConnection = Readonly<Record<string, ReadonlySet<string>>>;

/** Whatever a bridge calls its accounts: `__proto__` is an id like any other. */
export const listedNames = (all: SymbolsByConnection, connectionId: string): ReadonlySet<string> | undefined =>
  Object.hasOwn(all, connectionId) ? all[connectionId] : undefined;

export function isTradeableOn(
  connection: Connection,
  symbol: string,
  symbolsByConnection: SymbolsByConnection,
): Tradability {
  const name = symbol.trim().toUpperCase();
  if (!name) return "nein";
  if (connection.state !== "connected") return "unbekannt";
  if (connection.platform === "crypto") {
    const exchange = exchangeOfConnection(connection.id);
    if (toExchangeSymbol(name, exchange)) return "ja";
    return cryptoCatalogueEntry(exchange)?.vollstaendig ? "nein" : "unbekannt";
  }
  const names = listedNames(symbolsByConnection, connection.id);
  if (!names) return "unbekannt";
  if (names.has(name)) return "ja";
  return isSymbolListComplete(connection.id) === false ? "unbekannt" : "nein";
}
