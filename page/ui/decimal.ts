/**
 * Reads what people type or paste as a number: a single comma or point is the decimal mark ("0,5", "1.25"), and
 * thousands may be parted by blanks, apostrophes or the other mark ("1'234.50", "1.234,50"). The answer is the number's
 * plain text ("1234.50"), "" for an empty text and null when it can't be read in exactly one way.
 */
export function plainDecimal(text: string): string | null {
  const typed = text.trim().replace(/^[−–]/, "-");
  if (typed === "") return "";
  const [, sign = "", digits = ""] = /^([+-]?)(.*)$/s.exec(typed) ?? [];
  const mark = Math.max(digits.lastIndexOf("."), digits.lastIndexOf(","));
  const whole = mark < 0 ? digits : digits.slice(0, mark);
  const fraction = mark < 0 ? "" : digits.slice(mark + 1);
  const grouped = /^\d{1,3}(?:([\s'’.,])\d{3})(?:\1\d{3})*$/.exec(whole);
  // "1.234.567" could be a slip of the finger as well as a million: only two different marks are clear.
  if (!/^\d*$/.test(whole) && (!grouped || grouped[1] === digits[mark])) return null;
  if (!/^\d*$/.test(fraction) || whole + fraction === "") return null;
  return `${sign === "-" ? "-" : ""}${whole.replace(/\D/g, "") || "0"}${fraction && `.${fraction}`}`;
}

const decimals = (value: string) => value.split(".")[1]?.length ?? 0;

/** The prices of the cheapest coins have no more. */
export const MOST_DIGITS = 12;

/** As many as a price needs to be written in full; the dust of binary fractions (1.1300000000000001) is none of it. */
export const decimalsOf = (price: number): number =>
  decimals(plainNumber(Number(price.toFixed(Math.abs(price) < 0.01 ? MOST_DIGITS : 8))));

/** One of its last decimal, so that a small price or size isn't made many times as large: 0.01 for "0.05". */
export const ownStep = (value: string): number => Number(`1e-${decimals(value)}`);

/** A price as a field holds it. */
export const typedPrice = (price: number, digits: number): string => price.toFixed(digits);

/** One step up or down within the limits, without the dust of binary fractions; an empty text starts at the lower limit or 0. */
export function stepDecimal(value: string, step: number, count: number, min = -Infinity, max = Infinity): string {
  const places = Math.max(decimals(value), decimals(plainNumber(step)));
  const moved = value === "" ? Math.max(min, Math.min(0, max)) : Number(value) + step * count;
  return Math.min(Math.max(moved, min), max).toFixed(Math.min(places, 20));
}

/** The number's shortest text with any exponent written out: 1e-8 gives 0.00000001. */
export function plainNumber(value: number): string {
  const text = String(value);
  const parts = /^(-?)(\d+)(?:\.(\d+))?e([+-]\d+)$/.exec(text);
  if (!parts) return text;
  const [, sign = "", whole = "", fraction = "", exponent] = parts;
  const digits = whole + fraction;
  const point = whole.length + Number(exponent);
  if (point <= 0) return `${sign}0.${"0".repeat(-point)}${digits}`;
  if (point >= digits.length) return `${sign}${digits.padEnd(point, "0")}`;
  return `${sign}${digits.slice(0, point)}.${digits.slice(point)}`;
}
