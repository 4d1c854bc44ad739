import { cryptoCatalogueEntry, exchangeOfConnection, toExchangeSymbol } from "../accounts/symbols/crypto-catalogue";
import { isSymbolListComplete } from "../accounts/symbols/symbol-list-status";
import type { Connection } from "../types";

/** "unbekannt" is not "nein": the list may be missing or incomplete. */
export type Tradability = "ja" | "nein" | "unbekannt";

export type SymbolsByConnection = Readonly<Record<string, ReadonlySet<string>>>;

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
  const names = symbolsByConnection[connection.id];
  if (!names) return "unbekannt";
  if (names.has(name)) return "ja";
  return isSymbolListComplete(connection.id) === false ? "unbekannt" : "nein";
}
