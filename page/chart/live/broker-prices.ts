import type { Tick } from "../../../src/page-api/types";
import { fetchServerHistory } from "../../feeds/rest/server-history";
import { addTickListener, requestTickSubscription } from "../../state/prices/bridge-pushes";
import { fetchHistoryPage } from "../../state/prices/broker-reads-history";
import { timeframeSeconds } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";
import { FeedClock, LentClock, MAX_OFFSET } from "./feed-clock";
import type { LiveBars } from "./live-bars";

const READ_AGAIN_MS = 30 * 60_000;
const UNSURE_AGAIN_MS = 60_000;
const SILENT_AGAIN_MS = 5 * 60_000;
/** After a longer pause the newest bar may be one from before it, and others may have come and gone. */
const SILENCE_MS = 60_000;
const MAX_MISSED = 5000;

export interface BrokerPrices {
  connectionId: string;
  /** The account's own name. */
  symbol: string;
  timeframe: string;
  panelId: string;
  /** Its bridge runs on another machine: bars and prices come through the server. */
  isElsewhere: boolean;
}

/** Moves the newest bar with the prices of a MetaTrader account, until the answer is called. */
export function followBrokerPrices(source: BrokerPrices, live: LiveBars): () => void {
  const { connectionId, symbol, timeframe, panelId, isElsewhere } = source;
  const clock = isElsewhere ? new LentClock(timeframe) : new FeedClock(timeframe);
  let stopped = false;
  let lastTickMs = 0;
  let readMs = 0;
  let reading = false;
  /** Prices wait for the account's clock: until then nobody knows whose bar they belong to. */
  let waiting = false;
  /** The server has no running bars: what has passed of one is told by the finished minutes. */
  let lentMinutes: readonly Candle[] = [];
  let price = 0;
  let lastBid = 0;
  let lastAsk = 0;

  const isSilent = () => Date.now() - live.lastPriceMs > SILENCE_MS;

  const apply = (nowMs: number) => {
    const newest = live.newest();
    const time = newest ? clock.barTime(newest.time, nowMs / 1000) : null;
    if (!newest || time === null) return;
    live.holdsMeansFrom(newest.time);
    if (time > newest.time) {
      live.append(beginBar(time, price, lentMinutes));
      return;
    }
    if (price > newest.high) newest.high = price;
    if (price < newest.low) newest.low = price;
    newest.close = price;
    live.changed();
  };

  const readBars = async (code: string, count: number) => {
    const bars = isElsewhere
      ? await fetchServerHistory(symbol, code, count)
      : (await fetchHistoryPage(connectionId, symbol, code, 0, count)).bars;
    // Bars of a silent market tell no time, even if they are new to the server.
    if (!stopped && !isSilent()) clock.read(bars, timeframeSeconds(code), Date.now() / 1000);
    return bars;
  };

  const readMissed = async () => {
    if (stopped || !live.newest()) return;
    const accountTime = () => Date.now() / 1000 + (clock.offset ?? MAX_OFFSET);
    const missed = Math.ceil((accountTime() - live.touchedSince()) / timeframeSeconds(timeframe));
    const bars = await readBars(timeframe, Math.min(MAX_MISSED, missed + 1));
    if (!stopped) live.renew(bars, accountTime());
  };

  const readAccount = async () => {
    reading = true;
    const minutes = await readBars("M1", isElsewhere ? timeframeSeconds(timeframe) / 60 + 3 : 3);
    if (isElsewhere) lentMinutes = minutes;
    await readMissed();
    reading = false;
    if (stopped) return;
    if (waiting) apply(Date.now());
    waiting = false;
  };

  const onTick = (tick: Tick) => {
    if (tick.connection_id !== connectionId || tick.symbol !== symbol || !(tick.bid > 0) || !(tick.ask > 0)) return;
    if (isElsewhere && isRepeated(tick)) return;
    live.markAlive();
    if (!live.newest()) return;
    const now = live.lastPriceMs;
    price = (tick.bid + tick.ask) / 2;
    const afterSilence = now - lastTickMs > SILENCE_MS;
    lastTickMs = now;
    if (!reading && (afterSilence || now - readMs > (clock.isSure ? READ_AGAIN_MS : UNSURE_AGAIN_MS))) {
      readMs = now;
      waiting = afterSilence;
      void readAccount();
    }
    if (!waiting) apply(now);
  };

  /** The server tells the last prices again and again, through the whole weekend. The first may be that old too. */
  const isRepeated = ({ bid, ask }: Tick) => {
    const isNew = lastBid > 0 && (bid !== lastBid || ask !== lastAsk);
    lastBid = bid;
    lastAsk = ask;
    return !isNew;
  };

  // The computer may wake up to a closed market: no price would ask for what was missed before its end.
  live.onCheck = () => {
    const now = Date.now();
    if (!isSilent() || now - readMs < SILENT_AGAIN_MS) return;
    readMs = now;
    void readMissed();
  };
  const stopListening = addTickListener(onTick);
  void requestTickSubscription(connectionId, [symbol], "active", panelId);
  return () => {
    stopped = true;
    stopListening();
    live.onCheck = null;
    live.stop();
    void requestTickSubscription(connectionId, [], "active", panelId);
  };
}

function beginBar(time: number, price: number, minutes: readonly Candle[]): Candle {
  const passed = minutes.filter((minute) => minute.time >= time);
  return {
    time,
    open: passed[0]?.open ?? price,
    high: Math.max(price, ...passed.map(({ high }) => high)),
    low: Math.min(price, ...passed.map(({ low }) => low)),
    close: price,
    volume: 0,
  };
}
