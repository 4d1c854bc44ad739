import { aheadAt, type BarsAhead } from "../state/accounts/account-clock";
import { TIMEFRAME_SECONDS, timeframeSeconds } from "../state/prices/timeframes";

export { utcOfBarTime } from "../state/accounts/account-clock";

/** Converts a UTC time to the clock of the chart's bars. All times are in seconds. */
export const barTimeOf = (utc: number, ahead: BarsAhead): number => utc + aheadAt(ahead, utc);

/**
 * Returns how far the bars' times are ahead of UTC. Use this for times that identify a bar, such as the end of a drawn
 * line. The result is 0 for bars of a day or longer, because their times are dates, and a date is the same on every
 * clock. Until an account's clock is known, the result is the most common clock, so that lines can be drawn while the
 * market is closed.
 */
export const aheadOfNames = (ahead: BarsAhead | null, timeframe: string): BarsAhead =>
  timeframeSeconds(timeframe) >= TIMEFRAME_SECONDS.D1 ? 0 : (ahead ?? "newYorkClose");
