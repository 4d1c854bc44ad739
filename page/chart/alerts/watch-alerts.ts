import { BrokerSymbolListsStore } from "../../feeds/chart-data/broker-symbol-lists-store";
import { alertAccountOf, isExchange } from "../../feeds/price-account";
import { followQuotes } from "../../feeds/rest/follow-quotes";
import { knownAccounts } from "../../feeds/use-known-accounts";
import { addTickListener, requestTickSubscription } from "../../state/accounts/bridge-pushes";
import { BrokerStore } from "../../state/accounts/broker-store";
import { AlertsStore } from "./alerts-store";
import { crossedAlerts } from "./crossed-alerts";
import { notifyOfAlert } from "./notify-of-alert";

const ALERT_QUOTE_POLL_MS = 10_000;

type TakePrice = (symbol: string, bid: number, ask: number) => void;

/**
 * Watches the prices for all active alerts, and notifies the user when an alert fires. Call the returned function to
 * stop watching.
 *
 * An alert can fire at a price that no chart shows, for three reasons:
 *
 * - Alerts use the mean of bid and ask, but the finished candles of a MetaTrader account contain only bids.
 * - At an exchange, alerts use a coin's spot price if there is one, but a chart may show the price of its futures.
 * - A chart may show the prices of another account than the one that `alertAccountOf` returns.
 */
export function watchPriceAlerts(): () => void {
  const lastPrices = new Map<string, { account: string; price: number }>();
  const takeFrom =
    (account: string): TakePrice =>
    (symbol, bid, ask) => {
      // Ignore quotes without a bid or ask, because their mean would be half of the price.
      if (!(bid > 0) || !(ask > 0)) return;
      const price = (bid + ask) / 2;
      const last = lastPrices.get(symbol);
      lastPrices.set(symbol, { account, price });
      // Compare only prices of the same account. Two accounts can have different prices although the market hasn't
      // moved.
      if (last?.account !== account || last.price === price) return;
      const { alerts, markTriggered } = AlertsStore.getState();
      for (const alert of crossedAlerts(alerts, symbol, last.price, price)) {
        markTriggered(alert.id, price);
        notifyOfAlert(alert, price);
      }
    };

  let followed = "[]";
  let stops: (() => void)[] = [];
  const stop = () => {
    for (const each of stops) each();
  };
  const follow = () => {
    BrokerSymbolListsStore.getState().load(BrokerStore.getState().connections);
    const sources = alertSources();
    const wanted = JSON.stringify(sources);
    if (wanted === followed) return;
    followed = wanted;
    stop();
    stops = sources.map((source) =>
      (isExchange(source) ? pollExchange : followAccount)(source, takeFrom(source.connectionId)),
    );
  };
  follow();
  const leaves = [AlertsStore, BrokerStore, BrokerSymbolListsStore].map((store) => store.subscribe(follow));
  return () => {
    for (const leave of leaves) leave();
    stop();
  };
}

/**
 * An account that provides prices for alerts. `symbol` is the name that the alerts use for a symbol, `name` is the
 * account's name for the same symbol.
 */
interface AlertSource {
  connectionId: string;
  platform: string;
  symbols: { name: string; symbol: string }[];
}

function alertSources(): AlertSource[] {
  const accounts = knownAccounts();
  const sources = new Map<string, AlertSource>();
  const waiting = AlertsStore.getState().alerts.filter(({ active }) => active);
  for (const symbol of new Set(waiting.map((alert) => alert.symbol))) {
    const account = alertAccountOf(symbol, accounts);
    if (!account) continue;
    const { connectionId, platform, name } = account;
    const source = sources.get(connectionId) ?? { connectionId, platform, symbols: [] };
    sources.set(connectionId, source);
    source.symbols.push({ name, symbol });
  }
  return [...sources.values()];
}

function followAccount({ connectionId, symbols }: AlertSource, take: TakePrice): () => void {
  const stopListening = addTickListener((tick) => {
    if (tick.connection_id !== connectionId) return;
    for (const { name, symbol } of symbols) if (name === tick.symbol) take(symbol, tick.bid, tick.ask);
  });
  const subscribe = (names: string[]) => void requestTickSubscription(connectionId, names, "watch", "alerts");
  subscribe([...new Set(symbols.map(({ name }) => name))]);
  return () => {
    stopListening();
    subscribe([]);
  };
}

function pollExchange(source: AlertSource, take: TakePrice): () => void {
  const symbols = source.symbols.map(({ symbol }) => symbol);
  return followQuotes(symbols, { everyMs: ALERT_QUOTE_POLL_MS }, (quotes) => {
    for (const { symbol, bid, ask, source } of quotes)
      if (source !== "sample" && source !== "none") take(symbol, bid, ask);
  });
}
