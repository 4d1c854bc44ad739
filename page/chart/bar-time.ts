import { aheadAt, type BarsAhead } from "../state/accounts/account-clock";
import { TIMEFRAME_SECONDS, timeframeSeconds } from "../state/prices/timeframes";

export { utcOfBarTime } from "../state/accounts/account-clock";

/** Converts a UTC time to the clock of the chart's bars. All times are in seconds. */
export const barTimeOf = (utc: number, ahead: BarsAhead): number => utc + aheadAt(ahead, utc);

/**
 * Returns how far the clock of the bars is ahead of UTC (see `BarsAhead`). Use this for times that identify a bar, such
 * as the end of a drawn line. For bars of a day or longer, the result is 0, because the time of such a bar is a date,
 * and a date is the same on every clock. While the account's clock is unknown, the most common clock is assumed, so
 * that lines can be drawn even if the market is closed.
 */
export const aheadOfNames = (ahead: BarsAhead | null, timeframe: string): BarsAhead =>
  timeframeSeconds(timeframe) >= TIMEFRAME_SECONDS.D1 ? 0 : (ahead ?? "newYorkClose");
