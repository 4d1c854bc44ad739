import { cryptoCatalogueEntry, exchangeOfConnection, toExchangeSymbol } from "../accounts/symbols/crypto-catalogue";
import { isSymbolListComplete } from "../accounts/symbols/symbol-list-status";
import type { Connection } from "../types";

/** "unbekannt" (unknown) doesn't mean "nein" (no): the account's symbol list may be missing or incomplete. */
export type Tradability = "ja" | "nein" | "unbekannt";

export type SymbolsByConnection = Readonly<Record<string, ReadonlySet<string>>>;

/** Checks with `hasOwn`, because a bridge may use any string as an account id, even `__proto__`. */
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
