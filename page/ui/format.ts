import { decimalsOf } from "./decimal";

/** One form for each kind of number. A dash stands for what isn't known. */
const NONE = "—";
const MINUS = "−";

type Maybe = number | null | undefined;

const isKnown = (value: Maybe): value is number => typeof value === "number" && Number.isFinite(value);

/** With the one minus sign, and none before a zero. */
function fixed(value: number, decimals: number): string {
  const size = Math.abs(value).toFixed(decimals);
  return value < 0 && Number(size) !== 0 ? MINUS + size : size;
}

/** Money in every place: 1'234'567.89, −1'234.50. */
export function formatMoney(value: Maybe, decimals = 2): string {
  if (!isKnown(value)) return NONE;
  const [whole = "", ...cents] = fixed(value, decimals).split(".");
  return [whole.replace(/\B(?=(\d{3})+$)/g, "'"), ...cents].join(".");
}

/** Won or lost money, always with its sign: +1'250.00, −80.50. */
export function formatProfit(value: Maybe, decimals?: number): string {
  const text = formatMoney(value, decimals);
  return text === NONE || text.startsWith(MINUS) ? text : `+${text}`;
}

/** All decimals that a broker trades, and at least two: 0.10, 1.00, 0.005. */
export function formatLots(value: Maybe): string {
  if (!isKnown(value)) return NONE;
  return fixed(value, [2, 3, 4, 5, 6, 7].find((count) => Math.abs(Number(value.toFixed(count)) - value) < 1e-9) ?? 8);
}

/**
 * As the price axis of the charts writes it, in every language: a point before the decimals and no other mark, since a comma
 * means the decimals to one reader and the thousands to another. Without a number of digits, all that the price has.
 */
export const formatPrice = (value: Maybe, digits?: number): string =>
  isKnown(value) ? fixed(value, digits ?? decimalsOf(value)) : NONE;

/** The usual decimals of a price, and more where it needs them: a coin can be worth a fraction of a cent. */
export const digitsOfPrice = (price: number, usual: number): number =>
  price > 0 && price < 1 ? Math.max(usual, TELLING_DIGITS - 1 - Math.floor(Math.log10(price))) : usual;

/** With fewer, entry, stop and liquidation would read the same. */
const TELLING_DIGITS = 4;

/** Coins or lots in the same form, since they stand beside prices: "1,000" would be one to many a reader. */
export const formatSize = (value: Maybe, most = 8): string =>
  isKnown(value) ? fixed(value, Math.min(most, decimalsOf(Number(value.toFixed(most))))) : NONE;

export const formatPercent = (value: Maybe, decimals = 1): string =>
  isKnown(value) ? `${fixed(value, decimals)} %` : NONE;

/** By how much something has changed: +1.23 %, −12.3 %. */
export const formatChange = (percent: Maybe, decimals?: number): string =>
  (isKnown(percent) && percent >= 0 ? "+" : "") + formatPercent(percent, decimals);

const UNITS = [
  [86_400_000, "d"],
  [3_600_000, "h"],
  [60_000, "min"],
  [1000, "s"],
] as const;

/** How old something is, in the largest unit that it fills: 12 s, 3 min, 2 h, 5 d. */
export function formatAge(ms: Maybe): string {
  if (!isKnown(ms)) return NONE;
  const [size, unit] = UNITS.find(([size]) => ms >= size) ?? ([1000, "s"] as const);
  return `${Math.max(0, Math.floor(ms / size))} ${unit}`;
}

const SHORT_UNITS = [
  [1e9, "B"],
  [1e6, "M"],
  [1e3, "k"],
] as const;

/** An amount where there is little room: 1.23M, 560k, 870, 0.012. `digits`: fewer for the narrowest places. */
export function formatShort(value: Maybe, digits = 3): string {
  if (!isKnown(value)) return NONE;
  const size = Number(Math.abs(value).toPrecision(3));
  const [unit, letter] = SHORT_UNITS.find(([least]) => size >= least) ?? [1, ""];
  const scaled = size / unit;
  const text = scaled >= 100 ? String(scaled) : String(Number(Number(scaled.toPrecision(digits)).toFixed(4)));
  return (value < 0 && text !== "0" ? MINUS : "") + text + letter;
}

/** The same in dollars: $1.23M, −$560k. */
export const formatUsdShort = (usd: Maybe, digits?: number): string => formatShort(usd, digits).replace(/\d/, "$$$&");
