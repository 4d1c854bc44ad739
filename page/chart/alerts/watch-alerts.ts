import { BrokerSymbolListsStore } from "../../feeds/chart-data/broker-symbol-lists-store";
import { alertAccountOf, isExchange } from "../../feeds/price-account";
import { fetchQuotesBatch } from "../../feeds/rest/quotes";
import { knownAccounts } from "../../feeds/use-known-accounts";
import { addTickListener, requestTickSubscription } from "../../state/accounts/bridge-pushes";
import { BrokerStore } from "../../state/accounts/broker-store";
import { startPoll } from "../../state/poll";
import { AlertsStore } from "./alerts-store";
import { crossedAlerts } from "./crossed-alerts";
import { notifyOfAlert } from "./notify-of-alert";

const ALERT_QUOTE_POLL_MS = 10_000;

type TakePrice = (symbol: string, bid: number, ask: number) => void;

/** Tells the user when a price reaches one of his alerts. Answers how to end it. */
export function watchPriceAlerts(): () => void {
  const lastPrices = new Map<string, { account: string; price: number }>();
  const takeFrom =
    (account: string): TakePrice =>
    (symbol, bid, ask) => {
      // The middle of half a quote would be half the price.
      if (!(bid > 0) || !(ask > 0)) return;
      const price = (bid + ask) / 2;
      const last = lastPrices.get(symbol);
      lastPrices.set(symbol, { account, price });
      // Between two accounts' prices lies a difference that no market has crossed.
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

/** One account, and the symbols whose alerts it watches: what it calls them, and what the alerts do. */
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
  const atBitget = new Set(symbols);
  return startPoll({
    everyMs: ALERT_QUOTE_POLL_MS,
    ask: () => fetchQuotesBatch(symbols, atBitget, { allowBitgetFallback: false }),
    take: (quotes) => {
      for (const { symbol, bid, ask, source } of quotes)
        if (source !== "sample" && source !== "none") take(symbol, bid, ask);
    },
  }).end;
}
