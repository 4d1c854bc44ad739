import { recordIn, sameMarketIn } from "../../state/accounts/symbols/symbol-records";
import { isTradeableOn, type Tradability } from "../../state/trade-route/tradability";
import type { BrokerSymbol, Connection, SymbolBinding } from "../../state/types";

/** The symbols of a connected MetaTrader account. */
export interface BrokerSymbolList extends SymbolBinding {
  state: string;
  /** The symbols have the account's own names, such as XAUUSD.m. */
  symbols: readonly BrokerSymbol[];
  /** False if symbols may be missing, so the list doesn't prove that the account lacks a symbol. */
  complete: boolean;
}

export interface BrokerSymbolMatch extends SymbolBinding {
  brokerSymbol: string;
  exact: boolean;
}

export interface BrokerSymbolStatus {
  status: Tradability;
  /** The connection's own name for the symbol. */
  brokerSymbol: string | null;
}

/** Returns the account's own name for a symbol, or null if the account doesn't list the symbol. */
export const matchBrokerSymbol = (symbol: string, { symbols }: Pick<BrokerSymbolList, "symbols">): string | null =>
  findSameName(symbol, symbols) ?? findSameMarket(symbol, symbols) ?? null;

/**
 * Returns the account that lists the symbol under the same name, or else one that lists the same market under another
 * name. If several accounts match, the active account comes first.
 */
export function findBrokerSymbolMatch(
  symbol: string,
  lists: readonly BrokerSymbolList[],
  activeConnectionId: string | null | undefined,
): BrokerSymbolMatch | null {
  const connected = lists.filter((list) => list.state === "connected");
  const ordered = [
    ...connected.filter((list) => list.connectionId === activeConnectionId),
    ...connected.filter((list) => list.connectionId !== activeConnectionId),
  ];
  for (const find of [findSameName, findSameMarket]) {
    const exact = find === findSameName;
    for (const { connectionId, broker, platform, symbols } of ordered) {
      if (!exact && platform === "crypto") continue;
      const brokerSymbol = find(symbol, symbols);
      if (brokerSymbol !== undefined) return { connectionId, broker, platform, brokerSymbol, exact };
    }
  }
  return null;
}

export function brokerSymbolStatus(
  connection: Connection,
  symbol: string,
  lists: readonly BrokerSymbolList[],
  symbolsByConnection: Readonly<Record<string, ReadonlySet<string>>>,
): BrokerSymbolStatus {
  if (connection.state !== "connected") return { status: "unbekannt", brokerSymbol: null };
  if (connection.platform === "crypto") {
    const status = isTradeableOn(connection, symbol, symbolsByConnection);
    return { status, brokerSymbol: status === "ja" ? symbol : null };
  }
  const list = lists.find((entry) => entry.connectionId === connection.id && entry.state === "connected");
  const brokerSymbol = list ? matchBrokerSymbol(symbol, list) : null;
  if (brokerSymbol !== null) return { status: "ja", brokerSymbol };
  return { status: list?.complete ? "nein" : "unbekannt", brokerSymbol: null };
}

const findSameName = (symbol: string, symbols: readonly BrokerSymbol[]) => recordIn(symbols, symbol)?.name;
const findSameMarket = (symbol: string, symbols: readonly BrokerSymbol[]) => sameMarketIn(symbols, symbol)?.name;
