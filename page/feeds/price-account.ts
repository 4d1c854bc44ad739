import { exchangeOfConnection, toExchangeSymbol } from "../state/accounts/symbols/crypto-catalogue";
import { instrumentOf } from "../state/accounts/symbols/instrument";
import { type BoundSymbols, bindingOf } from "../state/trade-route/symbol-route";
import type { Connection, SymbolBinding } from "../state/types";
import { type BrokerSymbolList, findBrokerSymbolMatch, matchBrokerSymbol } from "./chart-data/broker-symbols";
import { bitgetQuoteHandle } from "./rest/quotes";

/** The account or exchange whose price is shown for a symbol. Opening the symbol also selects this account. */
export interface PriceAccount extends SymbolBinding {
  /** The symbol's name at this account. */
  name: string;
}

export interface KnownAccounts extends BoundSymbols {
  active: Connection | null;
  /** The symbols of the active account, in upper case. */
  activeNames: ReadonlySet<string>;
  /** The symbol lists of the connected MetaTrader accounts. */
  lists: readonly BrokerSymbolList[];
}

export const isExchange = ({ platform }: Pick<SymbolBinding, "platform">): boolean => platform === "crypto";

/**
 * Returns the account whose price the watchlist shows, or null. As on the charts, a MetaTrader account comes before an
 * exchange, unless the user has chosen an exchange for the symbol.
 */
export function priceAccountOf(symbol: string, known: KnownAccounts): PriceAccount | null {
  // An exchange's prices are public, so the user's account there needn't be connected. But skip an exchange that is
  // "unavailable", which means that it is missing from the server's list of the user's accounts.
  const exchanges = known.connections.filter((one) => isExchange(one) && one.state !== "unavailable");
  const boundId = bindingOf(symbol, known)?.connectionId;
  const bound = exchanges.find(({ id }) => id === boundId);
  if (bound) return atConnection(bound, symbol);
  return mtAccountOf(symbol, known) ?? exchangeOf(symbol, known, exchanges);
}

/**
 * Returns the account whose price triggers the symbol's alerts: the active account if it has the symbol, or else the
 * account whose price the watchlist shows. If the user has chosen an account without a price, another account is used,
 * so that the alerts still work. Returns null if no account has a price.
 */
export function alertAccountOf(symbol: string, known: KnownAccounts): PriceAccount | null {
  const watched = atActive(symbol, known);
  if (watched) return watched;
  const { active, activeNames } = known;
  const isListed = active?.state === "connected" && activeNames.has(symbol.toUpperCase());
  const found = isListed
    ? atConnection(active, symbol)
    : (priceAccountOf(symbol, known) ?? priceAccountOf(symbol, { ...known, bindings: {} }));
  // The alerts use Bitget's prices for all exchanges, so an alert for a pair that Bitget lacks can't be watched.
  return found && isExchange(found) && !bitgetQuoteHandle(symbol) ? null : found;
}

function mtAccountOf(symbol: string, known: KnownAccounts): PriceAccount | null {
  const { active, lists } = known;
  const binding = bindingOf(symbol, known);
  // If the user has chosen a MetaTrader account for this symbol, don't show the price of any other account.
  if (binding && !isExchange(binding)) return onAccount(symbol, binding.connectionId, lists);
  const shown = atActive(symbol, known);
  if (shown) return shown;
  const match = findBrokerSymbolMatch(symbol, lists, active?.id);
  return match && !isExchange(match) ? priceAccount(match, match.brokerSymbol) : null;
}

/**
 * Returns the active account if it has the symbol. XAUUSD matches every spelling, such as GOLD.m. XAUUSD.m matches only
 * if the account uses exactly this name.
 */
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
