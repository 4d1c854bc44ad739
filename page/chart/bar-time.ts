import { aheadAt, type BarsAhead } from "../state/accounts/account-clock";
import { TIMEFRAME_SECONDS, timeframeSeconds } from "../state/prices/timeframes";

export { utcOfBarTime } from "../state/accounts/account-clock";

/** Converts a UTC time to the clock of the chart's bars. All times are in seconds. */
export const barTimeOf = (utc: number, ahead: BarsAhead): number => utc + aheadAt(ahead, utc);

/**
 * Returns how far the times of the bars are ahead of UTC (see `BarsAhead`). Use this for times that stand for a certain
 * bar, such as the bar at which a drawn line ends.
 *
 * For bars of a day or longer, the result is 0, because the time of such a bar is a date, and a date is the same in
 * every time zone. The account's time zone can be determined only while the market is open. Until then, `ahead` is
 * null, and the time zone of most brokers is assumed, so that lines can be drawn.
 */
export const aheadOfNames = (ahead: BarsAhead | null, timeframe: string): BarsAhead =>
  timeframeSeconds(timeframe) >= TIMEFRAME_SECONDS.D1 ? 0 : (ahead ?? "newYorkClose");
