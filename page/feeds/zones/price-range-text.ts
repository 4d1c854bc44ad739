const formats = new Map<number, Intl.NumberFormat>();

/** Both ends of a range of prices, in the Swiss form: 95’400-95’600. Empty for none. */
export function formatPriceRange(low: number, high: number): string {
  if (!Number.isFinite(low) || !Number.isFinite(high) || high <= 0) return "";
  const decimals = rangeDecimals(Math.max(Math.abs(low), Math.abs(high)));
  return `${swiss(low, decimals)}-${swiss(high, decimals)}`;
}

/** One price, as an end of its range. */
export const formatRangePrice = (price: number): string => swiss(price, rangeDecimals(Math.abs(price)));

function rangeDecimals(price: number): number {
  if (price >= 1000) return 0;
  if (price >= 1) return price >= 100 ? 1 : 2;
  return Math.min(8, Math.max(2, 3 - Math.floor(Math.log10(price))));
}

function swiss(value: number, decimals: number): string {
  const format =
    formats.get(decimals) ??
    new Intl.NumberFormat("de-CH", { minimumFractionDigits: decimals, maximumFractionDigits: decimals });
  formats.set(decimals, format);
  return format.format(value);
}
