import { decimalsOf } from "./decimal";

const UNKNOWN = "—";
const MINUS = "−";

type Maybe = number | null | undefined;

const isKnown = (value: Maybe): value is number => typeof value === "number" && Number.isFinite(value);

/** Works like `toFixed`, but writes a real minus sign instead of a hyphen, and never a minus sign before zero. */
function fixed(value: number, decimals: number): string {
  const size = Math.abs(value).toFixed(decimals);
  return value < 0 && Number(size) !== 0 ? MINUS + size : size;
}

/** Formats an amount of money, for example as "1'234'567.89" or "−1'234.50". */
export function formatMoney(value: Maybe, decimals = 2): string {
  if (!isKnown(value)) return UNKNOWN;
  const [whole = "", ...cents] = fixed(value, decimals).split(".");
  return [whole.replace(/\B(?=(\d{3})+$)/g, "'"), ...cents].join(".");
}

/** Formats a profit or loss with its sign, for example as "+1'250.00" or "−80.50". */
export function formatProfit(value: Maybe, decimals?: number): string {
  const text = formatMoney(value, decimals);
  return text === UNKNOWN || text.startsWith(MINUS) ? text : `+${text}`;
}

/** Formats a size in lots with all its decimals, but at least two, for example as "0.10" or "0.005". */
export function formatLots(value: Maybe): string {
  if (!isKnown(value)) return UNKNOWN;
  return fixed(value, [2, 3, 4, 5, 6, 7].find((count) => Math.abs(Number(value.toFixed(count)) - value) < 1e-9) ?? 8);
}

/**
 * Formats a price like the price axis of the charts: with a decimal point, but without a thousands separator. This is
 * the same in every language, because some users would read a comma as the decimal mark. `digits` is the number of
 * decimals. Default: all decimals of the price.
 */
export const formatPrice = (value: Maybe, digits?: number): string =>
  isKnown(value) ? fixed(value, digits ?? decimalsOf(value)) : UNKNOWN;

/** Returns how many decimals to show: `usual`, or more if the price is below 20, as for many coins. */
export const digitsOfPrice = (price: number, usual: number): number =>
  price > 0 && price < 20 ? Math.max(usual, MIN_SIGNIFICANT_DIGITS - 1 - Math.floor(Math.log10(price))) : usual;

/**
 * The minimum number of significant digits of a price below 20. With fewer digits, a coin's entry price could look the
 * same as its stop or target.
 */
const MIN_SIGNIFICANT_DIGITS = 5;

/** Formats a size in coins or lots. Writes no thousands separator, because many users would read "1,000" as 1. */
export const formatSize = (value: Maybe, maxDecimals = 8): string =>
  isKnown(value) ? fixed(value, Math.min(maxDecimals, decimalsOf(Number(value.toFixed(maxDecimals))))) : UNKNOWN;

export const formatPercent = (value: Maybe, decimals = 1): string =>
  isKnown(value) ? `${fixed(value, decimals)} %` : UNKNOWN;

/** Formats a relative change with its sign, for example as "+1.2 %" or "−12.3 %". */
export const formatChange = (percent: Maybe, decimals?: number): string =>
  (isKnown(percent) && percent >= 0 ? "+" : "") + formatPercent(percent, decimals);

const UNITS = [
  [86_400_000, "d"],
  [3_600_000, "h"],
  [60_000, "min"],
  [1000, "s"],
] as const;

/** Formats an age in one unit, rounded down: "12 s", "3 min", "2 h" or "5 d". */
export function formatAge(ms: Maybe): string {
  if (!isKnown(ms)) return UNKNOWN;
  const [size, unit] = UNITS.find(([size]) => ms >= size) ?? ([1000, "s"] as const);
  return `${Math.max(0, Math.floor(ms / size))} ${unit}`;
}

const SHORT_UNITS = [
  [1e9, "B"],
  [1e6, "M"],
  [1e3, "k"],
] as const;

/** Formats an amount in a short form, such as "1.23M", "560k" or "0.012". With 2 `digits`, "1.23M" becomes "1.2M". */
export function formatShort(value: Maybe, digits = 3): string {
  if (!isKnown(value)) return UNKNOWN;
  const size = Number(Math.abs(value).toPrecision(3));
  const [unit, letter] = SHORT_UNITS.find(([least]) => size >= least) ?? [1, ""];
  const scaled = size / unit;
  const text = scaled >= 100 ? String(scaled) : String(Number(Number(scaled.toPrecision(digits)).toFixed(4)));
  return (value < 0 && text !== "0" ? MINUS : "") + text + letter;
}

/** Works like `formatShort`, but adds a dollar sign, as in "$1.23M" and "−$560k". */
export const formatUsdShort = (usd: Maybe, digits?: number): string => formatShort(usd, digits).replace(/\d/, "$$$&");
