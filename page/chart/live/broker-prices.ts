import type { Tick } from "../../../src/page-api/types";
import { addTickListener, requestTickSubscription } from "../../state/accounts/bridge-pushes";
import { timeframeSeconds } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";
import { clockStampOf, steadyNow, wallNow } from "../../state/when";
import { AccountBars, type BarSource } from "./account-bars";
import type { LiveBars } from "./live-bars";

const HOUR = 3600;
const MAX_MISSED = 5000;

/** How often to check the time zone of the account's bars once the time zone is certain. */
const CLOCK_AGAIN_MS = 30 * 60_000;
/** How often to check the time zone of the account's bars while the time zone isn't certain. */
const UNSURE_AGAIN_MS = 60_000;

/** How often to read the account's bars. They also have the running bar's volume, which live prices lack. */
const BARS_AGAIN_MS = 60_000;
/** How often to read the account's bars while no prices come. */
const SILENT_AGAIN_MS = 5 * 60_000;
/**
 * The bars of an account on another computer are read from the server. If the server has no new bars, they are read
 * again after this time. The other computer uploads a symbol's bars every few minutes at most.
 */
const REMOTE_AGAIN_MS = 5 * 60_000;
/**
 * When a new bar begins, the account may still change the previous bar for a moment. So the previous bar is read again
 * after this time.
 */
const SOON_MS = 1000;

/**
 * If no price has arrived for this long, bars may be missing, so read the account's bars before showing a new price.
 */
const SILENCE_MS = 60_000;
/**
 * If the server's price hasn't changed for this long, ignore its next change. The price may have changed much earlier,
 * for example while this computer slept, and the server doesn't say when.
 */
const DOUBT_MS = 15 * 60_000;

export interface BrokerPrices extends BarSource {
  panelId: string;
}

/**
 * Updates the newest bar with the live prices of a MetaTrader account, and begins new bars. Returns a function that
 * stops the updates.
 *
 * The times of an account's bars are in the time zone of the broker's server, so this time zone decides which bar a
 * price belongs to. After a pause without prices, summer time may have begun or ended, and bars may be missing. So new
 * prices wait until the time zone has been checked and the newest bars have been read. Bars that are built from live
 * prices are only estimates (means of bid and ask, without a volume), so the account's own bars replace them about once
 * a minute.
 */
export function followBrokerPrices(source: BrokerPrices, live: LiveBars): () => void {
  const { connectionId, symbol, timeframe, panelId, isElsewhere } = source;
  const account = new AccountBars(
    source,
    () => !isStopped && !isSilent(),
    () => steadyNow() - movedAt < SILENCE_MS,
  );
  const isNews = createNewsCheck();
  let isStopped = false;

  /**
   * The last price, and when it arrived. All times are by `steadyNow`, because the computer's clock can be set back.
   */
  let price = 0;
  let lastTickAt = Number.NEGATIVE_INFINITY;
  /**
   * When the price last changed. The first price after a pause doesn't count, because MetaTrader may only have repeated
   * its last price.
   */
  let movedAt = Number.NEGATIVE_INFINITY;
  /** The number of prices that wait until the time zone of the account's bars has been checked. */
  let waiting = 0;

  let isReading = false;
  /** When the time zone of the account's bars was last checked, and when to read the bars again, by `steadyNow`. */
  let clockReadAt = Number.NEGATIVE_INFINITY;
  let barsDueAt = 0;

  const isSilent = () => steadyNow() - lastTickAt > SILENCE_MS;

  function onTick(tick: Tick): void {
    if (tick.connection_id !== connectionId || tick.symbol !== symbol || !(tick.bid > 0) || !(tick.ask > 0)) return;
    if (isElsewhere && !isNews(tick)) return;
    live.markAlive();
    if (!live.newest()) return;
    const last = (tick.bid + tick.ask) / 2;
    if (last !== price && !isSilent()) movedAt = steadyNow();
    price = last;
    const mustWait = waiting > 0 || isSilent() || mayClockHaveChanged(clockStampOf(clockReadAt), wallNow());
    lastTickAt = steadyNow();
    if (mustWait) waiting += 1;
    else showPrice();
    void readIfDue();
  }

  /** Moves the newest bar to the last price, or begins the next bar. */
  function showPrice(): void {
    const newest = live.newest();
    const time = newest ? account.runningBarTime(newest.time) : null;
    if (!newest || time === null) return;
    live.noteMeansFrom(newest.time);
    live.priced();
    if (time <= newest.time) {
      if (movePrice(newest, price)) live.changed();
      return;
    }
    live.append(account.beginBar(time, price));
    // The previous bar has just ended, so read its final values soon. But for an account on another computer, the
    // values come through the server, which gets them much later.
    if (!isElsewhere) barsDueAt = Math.min(barsDueAt, steadyNow() + SOON_MS);
  }

  /**
   * Reads what is due: first the time zone of the account's bars, then the bars. Then shows the last of the prices that
   * had to wait for both.
   */
  async function readIfDue(): Promise<void> {
    if (isReading || isStopped) return;
    isReading = true;
    const market = await readClock();
    await renewBars();
    isReading = false;

    if (isStopped || waiting === 0) return;
    // Prices have arrived after `readClock` found nothing to do, and still wait for the time zone. So start again.
    if (market === "unread") return readIfDue();
    // While the market is closed, ignore a single price, because MetaTrader repeats its last price when it connects
    // again.
    if (waiting > 1 || market === "open") showPrice();
    waiting = 0;
  }

  /**
   * Checks the time zone of the account's bars if this is due, or if prices wait for it, because it decides which bar
   * they belong to. Also returns whether the market is open, or "unread" if the time zone wasn't checked.
   */
  async function readClock(): Promise<"open" | "closed" | "unread"> {
    const againMs = account.isClockSure ? CLOCK_AGAIN_MS : UNSURE_AGAIN_MS;
    const isDue = !isSilent() && steadyNow() - clockReadAt > againMs;
    if (waiting === 0 && !isDue) return "unread";
    clockReadAt = steadyNow();
    return (await account.readClock()) ? "open" : "closed";
  }

  /**
   * Replaces the bars that were built from live prices with the account's own bars, if this is due or if prices wait.
   */
  async function renewBars(): Promise<void> {
    if (isStopped || (waiting === 0 && steadyNow() < barsDueAt)) return;
    barsDueAt = steadyNow() + (isSilent() ? SILENT_AGAIN_MS : BARS_AGAIN_MS);
    const shown = live.newest();
    if (!shown) return;
    const barLength = timeframeSeconds(timeframe);
    // If the newest bar is in the future, the account's clock was set back at the end of summer time. So read the
    // repeated hour again.
    const since = shown.time > account.now() ? account.now() - 2 * HOUR : live.touchedSince();
    const missed = Math.ceil((account.now() - since) / barLength);
    const bars = await account.read(timeframe, Math.min(MAX_MISSED, missed + 1));

    const own = bars.at(-1);
    const newest = live.newest();
    // For an account on another computer, the server often has no bars of today yet, so don't ask every minute.
    if (isElsewhere && !(own && newest && own.time >= newest.time - 3 * barLength))
      barsDueAt = steadyNow() + REMOTE_AGAIN_MS;
    if (isStopped || !own || !newest) return;
    // If the newest bar is still running, a price may have arrived after the bar was read, so put the last price into
    // the bar.
    const isRunning = own.time === newest.time && account.runningBarTime(own.time) === own.time;
    if (isRunning && price > 0 && !isSilent()) movePrice(own, price);
    live.renew(bars, account.now());
    // If the chart's newest bar is missing in `bars`, the account's clock is probably a little slower than this
    // computer's, so the account hasn't begun this bar yet. Read the bars again in a few seconds.
    if (own.time < newest.time && !isElsewhere) barsDueAt = steadyNow() + 5 * SOON_MS;
  }

  // Read the bars even if no prices arrive. Bars can be missing after the computer has slept, and the last bar of a
  // quiet symbol ends without a new price.
  live.onCheck = () => void readIfDue();
  const stopListening = addTickListener(onTick);
  void requestTickSubscription(connectionId, [symbol], "active", panelId);
  return () => {
    isStopped = true;
    stopListening();
    live.onCheck = null;
    live.stop();
    void requestTickSubscription(connectionId, [], "active", panelId);
  };
}

/** Returns true if summer time may have begun or ended since `readMs`. This happens on Sundays, on the hour. */
const mayClockHaveChanged = (readMs: number, nowMs: number): boolean =>
  new Date(nowMs).getUTCDay() === 0 && Math.floor(nowMs / 1000 / HOUR) > Math.floor(readMs / 1000 / HOUR);

/**
 * Returns a function that tells new prices from repeated ones. The server repeats the last prices all the time, even on
 * weekends, and sends no time with them.
 */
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

/** Sets the bar's close, and extends its high or low. Returns false if the price is the same as before. */
function movePrice(bar: Candle, price: number): boolean {
  if (price === bar.close) return false;
  if (price > bar.high) bar.high = price;
  if (price < bar.low) bar.low = price;
  bar.close = price;
  return true;
}
