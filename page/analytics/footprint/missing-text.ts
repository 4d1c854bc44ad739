import type { Lookup } from "../../texts";
import { dateLocale } from "../../texts/times";
import type { Seconds } from "./trade-gaps";

/** Describes which trades a candle's numbers cover: those since a time, until a time, or all except for a period. */
export function missingText(t: Lookup, timeframe: string, begin: number, { from, to }: Seconds): string {
  const time = (second: number) => axisTime(timeframe, second);
  if (to === Number.POSITIVE_INFINITY) return t("chart.footprint.until", { time: time(from) });
  if (from <= begin) return t("chart.footprint.since", { time: time(to + 59) });
  const [first, last] = [time(from), time(to - 1)];
  return t("chart.footprint.missing", { time: first === last ? first : `${first}–${last}` });
}

/** Formats a time like the chart's time axis: in UTC, and as a date if a candle is longer than a day. */
function axisTime(timeframe: string, second: number): string {
  const date = new Date(second * 1000);
  if (timeframe !== "W1" && timeframe !== "MN") return date.toISOString().slice(11, 16);
  return date.toLocaleDateString(dateLocale(), { day: "2-digit", month: "2-digit", timeZone: "UTC" });
}
