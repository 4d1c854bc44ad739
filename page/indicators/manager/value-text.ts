import { formatPrice } from "../../ui/format";

const UNITS = [
  [1e9, "B"],
  [1e6, "M"],
  [1e3, "k"],
] as const;
/**
 * If an axis has numbers of this size, its numbers from 1000 on are written in thousands, millions or billions, because
 * an axis is narrow.
 */
const LONG = 1e5;
const MOST_DECIMALS = 8;

/** Formats a value with enough decimals for an axis that covers `span`, for example 48.21, 0.00052 or 1.234M. */
export function valueText(value: number, span: number): string {
  const size = Math.abs(value);
  const [unit, letter] = (Math.max(size, span) >= LONG && UNITS.find(([least]) => size >= least)) || [1, ""];
  const needed = span > 0 ? 1 - Math.floor(Math.log10(span / unit)) : 2;
  const decimals = Math.min(MOST_DECIMALS, Math.max(unit === 1 && span < LONG ? 2 : 0, needed));
  return formatPrice(value / unit, decimals) + letter;
}
