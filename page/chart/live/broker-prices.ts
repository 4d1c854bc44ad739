import type { Tick } from "../../../src/page-api/types";
import { addTickListener, requestTickSubscription } from "../../state/accounts/bridge-pushes";
import { timeframeSeconds } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";
import { clockStampOf, steadyNow, wallNow } from "../../state/when";
import { AccountBars, type BarSource } from "./account-bars";
import type { LiveBars } from "./live-bars";

const HOUR = 3600;
const MAX_MISSED = 5000;

/** How often to read the account's clock: rarely once the clock is known for sure, otherwise often. */
const CLOCK_AGAIN_MS = 30 * 60_000;
const UNSURE_AGAIN_MS = 60_000;

/** How often to read the account's bars, which also have the running bar's volume. */
const BARS_AGAIN_MS = 60_000;
/** How often to read the account's bars while no prices come. */
const SILENT_AGAIN_MS = 5 * 60_000;
/** How often to read the bars of an account on another machine, if the server has no new bars. */
const LENT_AGAIN_MS = 30 * 60_000;
/** The time that an account needs to finish a bar after the first price of the next bar. */
const SOON_MS = 1000;

/** After a longer pause between two prices, bars may be missing, so read the account's bars first. */
const SILENCE_MS = 60_000;
/** After a longer pause, ignore the first changed price, because the server may have sent an old price late. */
const DOUBT_MS = 15 * 60_000;

export interface BrokerPrices extends BarSource {
  panelId: string;
}

/**
 * Moves the newest bar with the prices of a MetaTrader account, and begins new bars. Returns a function that ends this.
 *
 * The account's clock decides which bar a price belongs to. After a pause, this clock is in doubt, so prices wait until
 * the account's bars have been read. Bars made of prices are only estimates (means of bid and ask, without a volume),
 * so the account's own bars replace them about once a minute.
 */
export function followBrokerPrices(source: BrokerPrices, live: LiveBars): () => void {
  const { connectionId, symbol, timeframe, panelId, isElsewhere } = source;
  const account = new AccountBars(source, () => !isStopped && !isSilent());
  const isNews = createNewsCheck();
  let isStopped = false;

  /** The last price, and when it came. All times are by `steadyNow`, because the computer's clock can be set back. */
  let price = 0;
  let lastTickAt = Number.NEGATIVE_INFINITY;
  /** The number of prices that came while the account's clock was in doubt. */
  let waiting = 0;

  let isReading = false;
  /** When the account's clock was read, and when its bars must be read again. */
  let clockReadAt = Number.NEGATIVE_INFINITY;
  let barsDueAt = 0;

  const isSilent = () => steadyNow() - lastTickAt > SILENCE_MS;

  function onTick(tick: Tick): void {
    if (tick.connection_id !== connectionId || tick.symbol !== symbol || !(tick.bid > 0) || !(tick.ask > 0)) return;
    if (isElsewhere && !isNews(tick)) return;
    live.markAlive();
    if (!live.newest()) return;
    price = (tick.bid + tick.ask) / 2;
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
    // The previous bar has just ended, so read its final values soon. The server gets them much later.
    if (!isElsewhere) barsDueAt = Math.min(barsDueAt, steadyNow() + SOON_MS);
  }

  /** Reads the account's clock and bars if they are due. Then shows the last price if prices were waiting for this. */
  async function readIfDue(): Promise<void> {
    const now = steadyNow();
    const clockAgainMs = account.isClockSure ? CLOCK_AGAIN_MS : UNSURE_AGAIN_MS;
    const isClockDue = waiting > 0 || (!isSilent() && now - clockReadAt > clockAgainMs);
    const areBarsDue = waiting > 0 || now >= barsDueAt;
    if (isReading || isStopped || !(isClockDue || areBarsDue)) return;

    isReading = true;
    if (areBarsDue) barsDueAt = now + (isSilent() ? SILENT_AGAIN_MS : BARS_AGAIN_MS);
    if (isClockDue) clockReadAt = now;
    const isOpen = !isClockDue || (await account.readClock());
    if (areBarsDue && !isStopped) await renewBars();
    isReading = false;

    if (isStopped) return;
    // These prices are waiting for the clock, but came while only the bars were being read. So read the clock now.
    if (waiting > 0 && !isClockDue) return readIfDue();
    // While the market is closed, ignore a single price: a terminal that connects again repeats its last price.
    if (waiting > 1 || (waiting > 0 && isOpen)) showPrice();
    waiting = 0;
  }

  /** Replaces the bars that were made of prices with the account's own bars. */
  async function renewBars(): Promise<void> {
    const shown = live.newest();
    if (!shown) return;
    const barLength = timeframeSeconds(timeframe);
    // A bar in the future shows that the account's clock went back by an hour, as in autumn. Read that hour again.
    const since = shown.time > account.now() ? account.now() - 2 * HOUR : live.touchedSince();
    const missed = Math.ceil((account.now() - since) / barLength);
    const bars = await account.read(timeframe, Math.min(MAX_MISSED, missed + 1));

    const own = bars.at(-1);
    const newest = live.newest();
    // The server often has no bars of today, so don't ask each minute.
    if (isElsewhere && !(own && newest && own.time >= newest.time - 3 * barLength))
      barsDueAt = steadyNow() + LENT_AGAIN_MS;
    if (isStopped || !own || !newest) return;
    // If the account's newest bar still runs, the last price is newer than the bar's close.
    const isRunning = own.time === newest.time && account.runningBarTime(own.time) === own.time;
    if (isRunning && price > 0 && !isSilent()) movePrice(own, price);
    live.renew(bars, account.now());
    // The account hasn't begun the newest bar yet, because its clock is slightly behind. Read again in a few seconds.
    if (own.time < newest.time && !isElsewhere) barsDueAt = steadyNow() + 5 * SOON_MS;
  }

  // Check without prices, too: the computer may wake up while the market is closed, and quiet symbols also finish bars.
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
