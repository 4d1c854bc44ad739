import type { Tick } from "../../../src/page-api/types";
import { fetchServerHistory } from "../../feeds/rest/server-history";
import { tellAccountClock } from "../../state/accounts/account-clock";
import { addTickListener, requestTickSubscription } from "../../state/accounts/bridge-pushes";
import { accountKey } from "../../state/accounts/identity";
import { fetchHistoryPage } from "../../state/prices/bar-history";
import { timeframeSeconds } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";
import { clockStampOf, steadyNow, wallNow, worldTime } from "../../state/when";
import { detectFeedHourOffset, FeedClock, LentClock, MAX_OFFSET } from "./feed-clock";
import type { LiveBars } from "./live-bars";

const CLOCK_AGAIN_MS = 30 * 60_000;
const UNSURE_AGAIN_MS = 60_000;
/** The running bar's volume, too, is the account's own. */
const BARS_AGAIN_MS = 60_000;
const LENT_AGAIN_MS = 30 * 60_000;
const SILENT_AGAIN_MS = 5 * 60_000;
/** From a bar's first price until the account surely has finished the one before. */
const SOON_MS = 1000;
/** After a longer pause the newest bar may be one from before it, and others may have come and gone. */
const SILENCE_MS = 60_000;
/** After a longer one, a single changed price may be the last one before it, told late. */
const DOUBT_MS = 15 * 60_000;
const MAX_MISSED = 5000;
const HOUR = 3600;

/** Of the accounts whose bridge runs on another machine, for as long as nobody needs to look again. */
const lentOffsets = new Map<string, { offset: number; until: number }>();

function lentOffset(connectionId: string): number | null {
  const known = lentOffsets.get(accountKey(connectionId));
  return known && steadyNow() < known.until ? known.offset : null;
}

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
  const clock = isElsewhere ? new LentClock(timeframe, lentOffset(connectionId)) : new FeedClock(timeframe);
  let stopped = false;
  // Moments of `steadyNow`: a clock that is set back must not put off the account's own bars.
  let lastTickAt = Number.NEGATIVE_INFINITY;
  let clockReadAt = Number.NEGATIVE_INFINITY;
  let barsDueAt = 0;
  let reading = false;
  /** Prices wait for the account's clock: until then nobody knows whose bar they belong to. */
  let waiting = 0;
  /** The server has no running bars: what has passed of one is told by the finished minutes. */
  let lentMinutes: readonly Candle[] = [];
  let price = 0;
  const isNews = createNewsCheck();

  const isSilent = () => steadyNow() - lastTickAt > SILENCE_MS;
  const accountTime = () => worldTime() / 1000 + (clock.offset ?? MAX_OFFSET);

  const apply = () => {
    const newest = live.newest();
    const time = newest ? clock.barTime(newest.time, worldTime() / 1000) : null;
    if (!newest || time === null) return;
    live.holdsMeansFrom(newest.time);
    live.priced();
    if (time > newest.time) {
      live.append(beginBar(time, price, lentMinutes));
      if (!isElsewhere) barsDueAt = Math.min(barsDueAt, steadyNow() + SOON_MS);
      return;
    }
    if (layPrice(newest, price)) live.changed();
  };

  const readBars = async (code: string, count: number) => {
    const bars = isElsewhere
      ? await fetchServerHistory(symbol, code, count)
      : (await fetchHistoryPage(connectionId, symbol, code, 0, count)).bars;
    // Bars of a silent market tell no time, even if they are new to the server.
    if (!stopped && !isSilent()) clock.read(bars, timeframeSeconds(code), worldTime() / 1000);
    if (clock.offset !== null) tellAccountClock(connectionId, clock.offset, clock.isSure);
    if (isElsewhere && clock.isSure && clock.offset !== null)
      lentOffsets.set(accountKey(connectionId), { offset: clock.offset, until: steadyNow() + CLOCK_AGAIN_MS });
    return bars;
  };

  /** What live prices made of a bar is only a guess at the account's own: means of bid and ask, without a volume. */
  const renewBars = async () => {
    const shown = live.newest();
    if (!shown) return;
    // In autumn the account's clock goes back by an hour, and with it go the bars of that hour.
    const since = shown.time > accountTime() ? accountTime() - 2 * HOUR : live.touchedSince();
    const missed = Math.ceil((accountTime() - since) / timeframeSeconds(timeframe));
    const bars = await readBars(timeframe, Math.min(MAX_MISSED, missed + 1));
    const [own, newest] = [bars.at(-1), live.newest()];
    // Often nobody lends the server any bars of today.
    if (isElsewhere && !(own && newest && own.time >= newest.time - 3 * timeframeSeconds(timeframe)))
      barsDueAt = steadyNow() + LENT_AGAIN_MS;
    if (stopped || !own || !newest) return;
    // While the bar runs, the price is newer than the answer.
    const isRunning = own.time === newest.time && clock.barTime(own.time, worldTime() / 1000) === own.time;
    if (isRunning && price > 0 && !isSilent()) layPrice(own, price);
    live.renew(bars, accountTime());
    // The clocks differ a little, and the account's bar still runs.
    if (own.time < newest.time && !isElsewhere) barsDueAt = steadyNow() + 5 * SOON_MS;
  };

  /** Answers whether the market trades as far as the account's minutes tell. */
  const readClock = async (): Promise<boolean> => {
    clockReadAt = steadyNow();
    const minutes = await readBars("M1", isElsewhere ? timeframeSeconds(timeframe) / 60 + 3 : 3);
    if (isElsewhere) lentMinutes = minutes;
    return isElsewhere || minutes.length === 0 || detectFeedHourOffset(minutes, 60, worldTime() / 1000) !== null;
  };

  const readIfDue = async (): Promise<void> => {
    const now = steadyNow();
    const isClockDue = !isSilent() && now - clockReadAt > (clock.isSure ? CLOCK_AGAIN_MS : UNSURE_AGAIN_MS);
    const asksClock = isClockDue || waiting > 0;
    const asksBars = now >= barsDueAt || waiting > 0;
    if (reading || stopped || !(asksClock || asksBars)) return;
    reading = true;
    if (asksBars) barsDueAt = now + (isSilent() ? SILENT_AGAIN_MS : BARS_AGAIN_MS);
    const trades = !asksClock || (await readClock());
    if (asksBars && !stopped) await renewBars();
    reading = false;
    if (stopped) return;
    if (waiting && !asksClock) return readIfDue();
    // A terminal that connects again tells its last price once more, also on a closed market.
    if (waiting > 1 || (waiting && trades)) apply();
    waiting = 0;
  };

  const onTick = (tick: Tick) => {
    if (tick.connection_id !== connectionId || tick.symbol !== symbol || !(tick.bid > 0) || !(tick.ask > 0)) return;
    if (isElsewhere && !isNews(tick)) return;
    live.markAlive();
    if (!live.newest()) return;
    price = (tick.bid + tick.ask) / 2;
    if (waiting || isSilent() || mayClockHaveChanged(clockStampOf(clockReadAt), wallNow())) waiting++;
    lastTickAt = steadyNow();
    if (!waiting) apply();
    void readIfDue();
  };

  // Also without prices: the computer may wake up to a closed market, and a quiet one has finished bars too.
  live.onCheck = () => void readIfDue();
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

/** Clocks are changed on Sundays, on the hour: too late for most markets, but not for coins. */
const mayClockHaveChanged = (readMs: number, nowMs: number): boolean =>
  new Date(nowMs).getUTCDay() === 0 && Math.floor(nowMs / 1000 / HOUR) > Math.floor(readMs / 1000 / HOUR);

/** The server tells the last prices again and again, through the whole weekend, and without their time. */
function createNewsCheck(): (tick: Tick) => boolean {
  let lastBid = 0;
  let lastAsk = 0;
  let lastChangeAt = Number.NEGATIVE_INFINITY;
  return ({ bid, ask }) => {
    const isChanged = lastBid > 0 && (bid !== lastBid || ask !== lastAsk);
    lastBid = bid;
    lastAsk = ask;
    if (!isChanged) return false;
    const isSure = steadyNow() - lastChangeAt < DOUBT_MS;
    lastChangeAt = steadyNow();
    return isSure;
  };
}

/** False when it was there already. */
function layPrice(bar: Candle, price: number): boolean {
  if (price === bar.close) return false;
  if (price > bar.high) bar.high = price;
  if (price < bar.low) bar.low = price;
  bar.close = price;
  return true;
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
