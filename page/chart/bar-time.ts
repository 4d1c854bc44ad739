import { aheadAt, type BarsAhead } from "../state/accounts/account-clock";
import { TIMEFRAME_SECONDS, timeframeSeconds } from "../state/prices/timeframes";

export { utcOfBarTime } from "../state/accounts/account-clock";

/** The time of the chart's own at an instant of UTC. All in seconds. */
export const barTimeOf = (utc: number, ahead: BarsAhead): number => utc + aheadAt(ahead, utc);

/**
 * For what is named by its bar, such as the end of a line. Bars of a day and longer are named by their date, which is the
 * same by every clock: by the clock the first hours of a day would fall into the day before. Until an account has told its
 * clock, the most common one stands in, so that lines can be drawn on a closed market.
 */
export const aheadOfNames = (ahead: BarsAhead | null, timeframe: string): BarsAhead =>
  timeframeSeconds(timeframe) >= TIMEFRAME_SECONDS.D1 ? 0 : (ahead ?? "newYorkClose");
