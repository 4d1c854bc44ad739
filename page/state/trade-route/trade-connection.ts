import { cryptoCatalogueEntry, exchangeOfConnection, toExchangeSymbol } from "../accounts/crypto-catalogue";
import { isSymbolListComplete } from "../accounts/symbol-loads";
import type { Connection } from "../types";

/** "unbekannt" is not "nein": the list may be missing or incomplete. */
export type Tradability = "ja" | "nein" | "unbekannt";

type SymbolsByConnection = Readonly<Record<string, ReadonlySet<string>>>;

export interface TradeConnectionEntry {
  connectionId: string;
  label: string;
  platform: string;
  handelbar: Tradability;
}

export type TradeConnectionChoice =
  | { art: "eindeutig"; treffer: TradeConnectionEntry }
  | { art: "frage"; auswahl: TradeConnectionEntry[]; ungeprueft: TradeConnectionEntry[] }
  | { art: "unbekannt" | "keine"; geprueft: TradeConnectionEntry[] };

/**
 * Which connection the trade panel sends a symbol's orders to. Where more than one could be meant the user is asked:
 * an order must never go to another account than he thinks.
 */
export function chooseTradeConnection(
  symbol: string,
  connections: readonly Connection[],
  symbolsByConnection: SymbolsByConnection,
  boundId: string | null | undefined,
  pending = false,
  targetId?: string | null,
): TradeConnectionChoice {
  const geprueft = connections
    .filter((connection) => connection.enabled !== false)
    .map((connection) => entryOf(connection, isTradeableOn(connection, symbol, symbolsByConnection)));
  if (pending) return { art: "unbekannt", geprueft };
  const auswahl = geprueft.filter((entry) => entry.handelbar === "ja");
  const ungeprueft = geprueft.filter((entry) => entry.handelbar === "unbekannt");
  const named = [targetId, boundId].filter(Boolean);
  for (const id of named) {
    const treffer = auswahl.find((entry) => entry.connectionId === id);
    if (treffer) return { art: "eindeutig", treffer };
  }
  const [only, second] = auswahl;
  if (only && !second && ungeprueft.length === 0 && named.length === 0) return { art: "eindeutig", treffer: only };
  if (only) return { art: "frage", auswahl, ungeprueft };
  return { art: ungeprueft.length > 0 ? "unbekannt" : "keine", geprueft };
}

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

function entryOf({ id, broker, label, platform }: Connection, handelbar: Tradability): TradeConnectionEntry {
  return { connectionId: id, label: broker || label || id, platform, handelbar };
}
