import { wallTime } from "../../../texts/times";

/** Formats an age, for example as -90m, -2h or -3d. */
export function formatAgeLabel(ms: number): string {
  const minutes = Math.round(ms / 60_000);
  if (minutes < 1) return "0m";
  if (minutes < 120) return `-${minutes}m`;
  const hours = Math.round(minutes / 60);
  return hours < 48 ? `-${hours}h` : `-${Math.round(hours / 24)}d`;
}

const moments = new Intl.DateTimeFormat("de-CH", {
  day: "2-digit",
  month: "2-digit",
  hour: "2-digit",
  minute: "2-digit",
  timeZone: "UTC",
});

export const formatMoment = (ms: number): string => moments.format(wallTime(ms)).replace(",", "");
