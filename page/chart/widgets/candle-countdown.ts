import { barBucket, timeframeSeconds } from "../../state/prices/timeframes";

/**
 * Returns the whole seconds until the current candle closes. Monthly candles always end with the calendar month. If
 * `utcCalendar` is true, all other candles end by the UTC calendar, too: weekly candles on Monday at 0:00, for example.
 * Otherwise, their end is calculated from `newest`, the start of the newest candle in seconds, because the weeks of
 * most accounts begin on Sunday.
 */
export function candleSecondsLeft(timeframe: string, nowMs: number, utcCalendar = false, newest = 0): number {
  if (utcCalendar || timeframe === "MN") {
    const end = barBucket(timeframe, nowMs)?.nextTime;
    return end === undefined ? 0 : Math.max(0, Math.ceil(end - nowMs / 1000));
  }
  const length = timeframeSeconds(timeframe);
  const passed = Math.floor(nowMs / 1000) - newest;
  return Math.ceil(passed / length) * length - passed;
}

export function formatCountdown(seconds: number): string {
  if (!(seconds > 0)) return "0:00";
  const two = (part: number) => String(part).padStart(2, "0");
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor(seconds / 60) % 60];
  return hours > 0 ? `${hours}:${two(minutes)}:${two(seconds % 60)}` : `${minutes}:${two(seconds % 60)}`;
}
