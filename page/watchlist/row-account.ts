import { type BrokerSymbolList, findBrokerSymbolMatch, matchBrokerSymbol } from "../feeds/chart-data/broker-symbols";
import { isTradeableOn } from "../state/trade-route/tradability";
import type { Connection, SymbolBinding } from "../state/types";

/** The account or exchange that a row's prices come from, and that its symbol is opened with. */
export interface RowAccount extends SymbolBinding {
  /** What the account calls the symbol. */
  name: string;
}

export interface KnownAccounts {
  connections: readonly Connection[];
  active: Connection | null;
  /** The upper-case names of the active one. */
  activeNames: ReadonlySet<string>;
  bindings: Readonly<Record<string, SymbolBinding>>;
  /** Of the connected MetaTrader accounts. */
  lists: readonly BrokerSymbolList[];
}

export const isExchange = ({ platform }: Pick<SymbolBinding, "platform">): boolean => platform === "crypto";

/** A MetaTrader account wins over an exchange, as on the charts, unless the user trades the symbol there. */
export function accountOfRow(symbol: string, known: KnownAccounts): RowAccount | null {
  const exchanges = known.connections.filter((one) => isExchange(one) && one.state === "connected");
  const boundId = bindingOf(symbol, known.bindings)?.connectionId;
  const bound = exchanges.find(({ id }) => id === boundId);
  if (bound) return atExchange(bound, symbol);
  return mtAccountOf(symbol, known) ?? exchangeOf(symbol, known, exchanges);
}

function mtAccountOf(symbol: string, { active, bindings, lists }: KnownAccounts): RowAccount | null {
  const on = (connectionId: string) => {
    const list = lists.find((entry) => entry.connectionId === connectionId);
    const name = list && matchBrokerSymbol(symbol, list.names);
    return list && name ? rowAccount(list, name) : null;
  };
  const binding = bindingOf(symbol, bindings);
  // Where the user trades it, no other account's price may stand in.
  if (binding && !isExchange(binding)) return on(binding.connectionId);
  const atActive = active && on(active.id);
  if (atActive) return atActive;
  const match = findBrokerSymbolMatch(symbol, lists, active?.id);
  return match && !isExchange(match) ? rowAccount(match, match.brokerSymbol) : null;
}

function exchangeOf(
  symbol: string,
  { active, activeNames, bindings }: KnownAccounts,
  exchanges: readonly Connection[],
): RowAccount | null {
  const found =
    exchanges.find(({ id }) => id === active?.id && activeNames.has(symbol.toUpperCase())) ??
    (bindingOf(symbol, bindings)
      ? undefined
      : exchanges.find((exchange) => isTradeableOn(exchange, symbol, {}) === "ja"));
  return found ? atExchange(found, symbol) : null;
}

const atExchange = ({ id, broker, platform }: Connection, symbol: string): RowAccount =>
  rowAccount({ connectionId: id, broker, platform }, symbol);

export const bindingOf = (symbol: string, bindings: KnownAccounts["bindings"]): SymbolBinding | undefined =>
  Object.hasOwn(bindings, symbol) ? bindings[symbol] : undefined;

const rowAccount = ({ connectionId, broker, platform }: SymbolBinding, name: string): RowAccount => ({
  connectionId,
  broker,
  platform,
  name,
});
