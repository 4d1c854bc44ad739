import { exchangeOfConnection, toExchangeSymbol } from "../state/accounts/symbols/crypto-catalogue";
import { instrumentOf } from "../state/accounts/symbols/instrument";
import { type BoundSymbols, bindingOf } from "../state/trade-route/symbol-route";
import type { Connection, SymbolBinding } from "../state/types";
import { type BrokerSymbolList, findBrokerSymbolMatch, matchBrokerSymbol } from "./chart-data/broker-symbols";
import { bitgetQuoteHandle } from "./rest/quotes";

/** The account or exchange that a symbol's prices come from, and that it is opened with. */
export interface PriceAccount extends SymbolBinding {
  /** What the account calls the symbol. */
  name: string;
}

export interface KnownAccounts extends BoundSymbols {
  active: Connection | null;
  /** The upper-case names of the active one. */
  activeNames: ReadonlySet<string>;
  /** Of the connected MetaTrader accounts. */
  lists: readonly BrokerSymbolList[];
}

export const isExchange = ({ platform }: Pick<SymbolBinding, "platform">): boolean => platform === "crypto";

/**
 * Whose price the watchlist shows. A MetaTrader account wins over an exchange, as on the charts, unless the user trades the
 * symbol there.
 */
export function priceAccountOf(symbol: string, known: KnownAccounts): PriceAccount | null {
  // Their prices are public, and go on while the server doesn't reach the account.
  const exchanges = known.connections.filter((one) => isExchange(one) && one.state !== "unavailable");
  const boundId = bindingOf(symbol, known)?.connectionId;
  const bound = exchanges.find(({ id }) => id === boundId);
  if (bound) return atConnection(bound, symbol);
  return mtAccountOf(symbol, known) ?? exchangeOf(symbol, known, exchanges);
}

/**
 * Who watches an alert: the active account, else whoever has the symbol. A price of another account than the one that the
 * user trades the symbol on is better than none.
 */
export function alertAccountOf(symbol: string, known: KnownAccounts): PriceAccount | null {
  const watched = atActive(symbol, known);
  if (watched) return watched;
  const { active, activeNames } = known;
  const isListed = active?.state === "connected" && activeNames.has(symbol.toUpperCase());
  const found = isListed
    ? atConnection(active, symbol)
    : (priceAccountOf(symbol, known) ?? priceAccountOf(symbol, { ...known, bindings: {} }));
  // The prices of all exchanges come from Bitget: what can't be asked for there is watched by nobody.
  return found && isExchange(found) && !bitgetQuoteHandle(symbol) ? null : found;
}

function mtAccountOf(symbol: string, known: KnownAccounts): PriceAccount | null {
  const { active, lists } = known;
  const binding = bindingOf(symbol, known);
  // Where the user trades it, no other account's price may stand in.
  if (binding && !isExchange(binding)) return onAccount(symbol, binding.connectionId, lists);
  const shown = atActive(symbol, known);
  if (shown) return shown;
  const match = findBrokerSymbolMatch(symbol, lists, active?.id);
  return match && !isExchange(match) ? priceAccount(match, match.brokerSymbol) : null;
}

/** XAUUSD is that of the active account, whatever it is called there; XAUUSD.m is first that of whoever writes it so. */
function atActive(symbol: string, { active, lists }: KnownAccounts): PriceAccount | null {
  const found = active && onAccount(symbol, active.id, lists);
  const name = symbol.toUpperCase();
  return found && [found.name.toUpperCase(), instrumentOf(symbol).own].includes(name) ? found : null;
}

function onAccount(symbol: string, connectionId: string, lists: KnownAccounts["lists"]): PriceAccount | null {
  const list = lists.find((entry) => entry.connectionId === connectionId);
  const name = list && matchBrokerSymbol(symbol, list);
  return list && name ? priceAccount(list, name) : null;
}

function exchangeOf(symbol: string, known: KnownAccounts, exchanges: readonly Connection[]): PriceAccount | null {
  const { active, activeNames } = known;
  const found =
    exchanges.find(({ id }) => id === active?.id && activeNames.has(symbol.toUpperCase())) ??
    (bindingOf(symbol, known)
      ? undefined
      : exchanges.find(({ id }) => toExchangeSymbol(symbol, exchangeOfConnection(id)) !== null));
  return found ? atConnection(found, symbol) : null;
}

const atConnection = ({ id, broker, platform }: Connection, symbol: string): PriceAccount =>
  priceAccount({ connectionId: id, broker, platform }, symbol);

const priceAccount = ({ connectionId, broker, platform }: SymbolBinding, name: string): PriceAccount => ({
  connectionId,
  broker,
  platform,
  name,
});
