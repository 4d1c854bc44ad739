import type { Tick } from "../../../src/page-api/types";
import { fetchHistoryPage } from "../../state/broker-reads-history";
import { addTickListener, requestTickSubscription } from "../../state/ticks";
import { detectFeedHourOffset, FeedClock } from "./feed-clock";
import type { LiveBars } from "./live-bars";

const CLOCK_VALID_MS = 30 * 60_000;
const CLOCK_RETRY_MS = 60_000;
/** After a longer pause the newest bar may be one from before it. */
const SILENCE_MS = 60_000;

export interface BrokerPrices {
  connectionId: string;
  /** The account's own name. */
  symbol: string;
  timeframe: string;
  panelId: string;
}

/** Moves the newest bar with the prices of a MetaTrader account, until the answer is called. */
export function followBrokerPrices(source: BrokerPrices, live: LiveBars): () => void {
  const { connectionId, symbol, timeframe, panelId } = source;
  const clock = new FeedClock(timeframe);
  let stopped = false;
  let lastTickMs = 0;
  let askedMs = 0;
  let asking = false;
  /** Prices wait for the account's clock: until then nobody knows whose bar they belong to. */
  let waiting = false;
  let price = 0;

  const apply = (nowMs: number) => {
    const newest = live.newest();
    if (!newest) return;
    const time = clock.newBarTime(newest.time, nowMs / 1000);
    live.holdsMeansFrom(newest.time);
    if (time !== null && time > newest.time) {
      live.append({ time, open: price, high: price, low: price, close: price, volume: 0 });
      return;
    }
    if (price > newest.high) newest.high = price;
    if (price < newest.low) newest.low = price;
    newest.close = price;
    live.changed();
  };

  const readClock = async () => {
    asking = true;
    const { bars } = await fetchHistoryPage(connectionId, symbol, "M1", 0, 3);
    asking = false;
    if (stopped) return;
    clock.offset = detectFeedHourOffset(bars, 60, Date.now() / 1000) ?? clock.offset;
    if (waiting) apply(Date.now());
    waiting = false;
  };

  const onTick = (tick: Tick) => {
    if (tick.connection_id !== connectionId || tick.symbol !== symbol || !(tick.bid > 0) || !(tick.ask > 0)) return;
    live.markAlive();
    if (!live.newest()) return;
    const now = live.lastPriceMs;
    price = (tick.bid + tick.ask) / 2;
    const afterSilence = now - lastTickMs > SILENCE_MS;
    lastTickMs = now;
    if (!asking && now - askedMs > (clock.offset === null || afterSilence ? CLOCK_RETRY_MS : CLOCK_VALID_MS)) {
      askedMs = now;
      waiting = afterSilence;
      void readClock();
    }
    if (!waiting) apply(now);
  };

  const stopListening = addTickListener(onTick);
  void requestTickSubscription(connectionId, [symbol], "active", panelId);
  return () => {
    stopped = true;
    stopListening();
    live.stop();
    void requestTickSubscription(connectionId, [], "active", panelId);
  };
}
