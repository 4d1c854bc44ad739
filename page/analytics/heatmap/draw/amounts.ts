import { wallTime } from "../../../texts/times";

const UNITS = [
  [1e9, "B", 2],
  [1e6, "M", 2],
  [1e3, "k", 1],
  [100, "", 0],
  [1, "", 2],
] as const;

/** With a fixed number of decimals, so that amounts of one size have one width: 5.00M, 12.3k, 870. */
export function formatCompactAmount(value: number): string {
  if (!Number.isFinite(value) || value <= 0) return "0";
  const unit = UNITS.find(([least]) => value >= least);
  if (!unit) return value.toFixed(4);
  const [size, letter, decimals] = unit;
  return (value / (letter ? size : 1)).toFixed(decimals) + letter;
}

/** How long ago: -90m, -2h, -3d. */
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
