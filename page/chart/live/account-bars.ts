import { fetchServerHistory } from "../../feeds/rest/server-history";
import { tellAccountClock } from "../../state/accounts/account-clock";
import { accountKey } from "../../state/accounts/identity";
import { fetchHistoryPage } from "../../state/prices/bar-history";
import { timeframeSeconds } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";
import { steadyNow, worldTime } from "../../state/when";
import { detectFeedHourOffset, FeedClock, MAX_OFFSET, RemoteClock } from "./feed-clock";

const REMOTE_OFFSET_MS = 30 * 60_000;

/**
 * How many seconds the bar times of an account are ahead of UTC, for each account whose bridge runs on another
 * computer. All charts share these values, because it takes minutes to determine one.
 */
const remoteOffsets = new Map<string, { offset: number; until: number }>();

function remoteOffset(connectionId: string): number | null {
  const known = remoteOffsets.get(accountKey(connectionId));
  return known && steadyNow() < known.until ? known.offset : null;
}

export interface BarSource {
  connectionId: string;
  /** The symbol's name at this account. */
  symbol: string;
  timeframe: string;
  /** True if the account's bridge runs on another computer. Bars and prices then come through the server. */
  isElsewhere: boolean;
}

/** Reads an account's own bars, and finds out from their times how far the account's clock is ahead of UTC. */
export class AccountBars {
  private readonly _clock: FeedClock;
  /** Finished M1 bars from the server. The server has no running bars, so a new bar is built from these M1 bars. */
  private _remoteMinutes: readonly Candle[] = [];

  /**
   * `isTrading` must return false while no prices arrive. In a closed market, the newest bar is old, so it doesn't show
   * the time on the account's clock. `isMoving` must return true only if the price has just changed, which proves that
   * the market is open.
   */
  constructor(
    private readonly _source: BarSource,
    private readonly _isTrading: () => boolean,
    private readonly _isMoving: () => boolean,
  ) {
    const { connectionId, timeframe, isElsewhere } = _source;
    this._clock = isElsewhere ? new RemoteClock(timeframe, remoteOffset(connectionId)) : new FeedClock(timeframe);
  }

  get isClockSure(): boolean {
    return this._clock.isSure;
  }

  /**
   * Returns the time on the account's clock, in seconds. While the clock isn't known, returns the latest time that it
   * can show.
   */
  now(): number {
    return worldTime() / 1000 + (this._clock.offset ?? MAX_OFFSET);
  }

  /**
   * Returns the start of the bar that a price belongs to if it arrives now. `newest` is the start of the newest bar.
   * Returns null if it isn't known which bar that is.
   */
  runningBarTime(newest: number): number | null {
    return this._clock.barTime(newest, worldTime() / 1000);
  }

  async read(timeframe: string, count: number): Promise<Candle[]> {
    const { connectionId, symbol, isElsewhere } = this._source;
    const bars = isElsewhere
      ? await fetchServerHistory(symbol, timeframe, count)
      : (await fetchHistoryPage(connectionId, symbol, timeframe, 0, count)).bars;
    const clock = this._clock;
    if (this._isTrading()) clock.read(bars, timeframeSeconds(timeframe), worldTime() / 1000);
    if (clock.offset === null) return bars;
    // MetaTrader repeats its last price when it connects again. If this happens on the hour in a closed market, the last
    // bar looks like the running bar of an account whose clock is hours slower. Accounts on other computers don't have
    // this problem, because their repeated prices are ignored.
    const isOpen = isElsewhere ? this._isTrading() : this._isMoving();
    tellAccountClock(connectionId, clock.offset, clock.isSure && isOpen);
    if (isElsewhere && clock.isSure)
      remoteOffsets.set(accountKey(connectionId), { offset: clock.offset, until: steadyNow() + REMOTE_OFFSET_MS });
    return bars;
  }

  /**
   * Uses the newest M1 bars to find out how far the account's clock is ahead of UTC. Returns false if these bars show
   * that the market is closed.
   */
  async readClock(): Promise<boolean> {
    const { timeframe, isElsewhere } = this._source;
    const minutes = await this.read("M1", isElsewhere ? timeframeSeconds(timeframe) / 60 + 3 : 3);
    if (isElsewhere) this._remoteMinutes = minutes;
    return isElsewhere || minutes.length === 0 || detectFeedHourOffset(minutes, 60, worldTime() / 1000) !== null;
  }

  /**
   * Returns a new bar that begins at `time` and closes at `price`. If M1 bars since `time` were loaded, the new bar
   * includes their prices.
   */
  beginBar(time: number, price: number): Candle {
    const passed = this._remoteMinutes.filter((minute) => minute.time >= time);
    return {
      time,
      open: passed[0]?.open ?? price,
      high: Math.max(price, ...passed.map(({ high }) => high)),
      low: Math.min(price, ...passed.map(({ low }) => low)),
      close: price,
      volume: 0,
    };
  }
}
