import { formatPrice } from "../../ui/format";

/** Formats a range of prices, such as "95400-95600". Returns an empty string if the range is invalid. */
export function formatPriceRange(low: number, high: number): string {
  if (!Number.isFinite(low) || !Number.isFinite(high) || high <= 0) return "";
  const decimals = rangeDecimals(Math.max(Math.abs(low), Math.abs(high)));
  return `${formatPrice(low, decimals)}-${formatPrice(high, decimals)}`;
}

/** Formats a single price, such as "95400", as precisely as the prices in a range. */
export const formatRangePrice = (price: number): string => formatPrice(price, rangeDecimals(Math.abs(price)));

/** Returns how many decimals a price needs for at least four digits, which is precise enough for a zone. */
const rangeDecimals = (price: number): number => Math.min(12, Math.max(0, 3 - Math.floor(Math.log10(price))));
