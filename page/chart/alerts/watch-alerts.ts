import { fetchQuotesBatch } from "../../feeds/rest/quotes";
import { BrokerStore } from "../../state/accounts/broker-store";
import { startPoll } from "../../state/poll";
import { addTickListener, requestTickSubscription } from "../../state/prices/bridge-pushes";
import { AlertsStore } from "./alerts-store";
import { crossedAlerts, watchedSymbols } from "./crossed-alerts";
import { notifyOfAlert } from "./notify-of-alert";

const ALERT_QUOTE_POLL_MS = 10_000;

type TakePrice = (symbol: string, bid: number, ask: number) => void;

/** Tells the user when a price reaches one of his alerts. Answers how to end it. */
export function watchPriceAlerts(): () => void {
  const lastPrices = new Map<string, number>();
  const take: TakePrice = (symbol, bid, ask) => {
    // The middle of half a quote would be half the price.
    if (!(bid > 0) || !(ask > 0)) return;
    const price = (bid + ask) / 2;
    const before = lastPrices.get(symbol);
    lastPrices.set(symbol, price);
    if (before === undefined || before === price) return;
    const { alerts, markTriggered } = AlertsStore.getState();
    for (const alert of crossedAlerts(alerts, symbol, before, price)) {
      markTriggered(alert.id, price);
      notifyOfAlert(alert, price);
    }
  };

  let followed = "";
  let stop = () => {};
  const follow = () => {
    const { activeBroker, symbolNameSet } = BrokerStore.getState();
    const symbols = watchedSymbols(AlertsStore.getState().alerts, activeBroker, symbolNameSet);
    const wanted = JSON.stringify([activeBroker?.id, symbols]);
    if (wanted === followed) return;
    followed = wanted;
    stop();
    stop = activeBroker && symbols.length > 0 ? followPrices(activeBroker, symbols, take) : () => {};
  };
  follow();
  const leaves = [AlertsStore.subscribe(follow), BrokerStore.subscribe(follow)];
  return () => {
    for (const leave of leaves) leave();
    stop();
  };
}

function followPrices({ id, platform }: { id: string; platform: string }, symbols: string[], take: TakePrice) {
  return platform === "crypto" ? pollExchange(symbols, take) : followAccount(id, symbols, take);
}

function followAccount(connectionId: string, symbols: string[], take: TakePrice): () => void {
  const watched = new Set(symbols);
  const stopListening = addTickListener(({ connection_id, symbol, bid, ask }) => {
    if (connection_id === connectionId && watched.has(symbol)) take(symbol, bid, ask);
  });
  void requestTickSubscription(connectionId, symbols, "watch", "alerts");
  return () => {
    stopListening();
    void requestTickSubscription(connectionId, [], "watch", "alerts");
  };
}

function pollExchange(symbols: string[], take: TakePrice): () => void {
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
