import { formatPrice } from "../../ui/format";

const UNITS = [
  [1e9, "B"],
  [1e6, "M"],
  [1e3, "k"],
] as const;
/** From here on a number takes more room on the axis than it is worth. */
const LONG = 1e5;
const MOST_DECIMALS = 8;

/** With the decimals that tell values apart which lie within such a span: 48.21, 0.00052, 1.234M. */
export function valueText(value: number, span: number): string {
  const size = Math.abs(value);
  const [unit, letter] = (size >= LONG && UNITS.find(([least]) => size >= least)) || [1, ""];
  const needed = span > 0 ? 1 - Math.floor(Math.log10(span / unit)) : 2;
  const decimals = Math.min(MOST_DECIMALS, Math.max(unit === 1 ? 2 : 0, needed));
  return formatPrice(value / unit, decimals) + letter;
}
