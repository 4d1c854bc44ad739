import { formatPrice } from "../../ui/format";

/** Both ends of a range of prices, as 95400-95600. Empty for none. */
export function formatPriceRange(low: number, high: number): string {
  if (!Number.isFinite(low) || !Number.isFinite(high) || high <= 0) return "";
  const decimals = rangeDecimals(Math.max(Math.abs(low), Math.abs(high)));
  return `${formatPrice(low, decimals)}-${formatPrice(high, decimals)}`;
}

/** One price, as an end of its range. */
export const formatRangePrice = (price: number): string => formatPrice(price, rangeDecimals(Math.abs(price)));

/** Four digits tell where it lies. */
const rangeDecimals = (price: number): number => Math.min(12, Math.max(0, 3 - Math.floor(Math.log10(price))));
