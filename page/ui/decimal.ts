/**
 * Reads a number that the user has typed or pasted, and returns it in plain form, such as "1234.50". A single comma or
 * point is the decimal mark ("0,5", "1.25"). Thousands can be separated by spaces, apostrophes or the other mark
 * ("1'234.50", "1.234,50"). Returns "" for an empty text, and null if the text isn't a number or is ambiguous.
 */
export function plainDecimal(text: string): string | null {
  // Chats, web pages and calculators often copy invisible characters together with a number.
  const typed = text
    .replace(/\p{Cf}/gu, "")
    .trim()
    .replace(/^[−–]/, "-");
  if (typed === "") return "";
  const [, sign = "", digits = ""] = /^([+-]?)(.*)$/s.exec(typed) ?? [];
  const mark = Math.max(digits.lastIndexOf("."), digits.lastIndexOf(","));
  const whole = mark < 0 ? digits : digits.slice(0, mark);
  const fraction = mark < 0 ? "" : digits.slice(mark + 1);
  const grouped = /^\d{1,3}(?:([\s'’.,])\d{3})(?:\1\d{3})*$/.exec(whole);
  // Refuse "1.234.567", which could mean 1234567, or 1234.567 if the last point is the decimal point. So the decimal
  // mark must differ from the thousands separator, as in "1,234.5".
  if (!/^\d*$/.test(whole) && (!grouped || grouped[1] === digits[mark])) return null;
  if (!/^\d*$/.test(fraction) || whole + fraction === "") return null;
  return `${sign === "-" ? "-" : ""}${whole.replace(/\D/g, "") || "0"}${fraction && `.${fraction}`}`;
}

const decimals = (value: string) => value.split(".")[1]?.length ?? 0;

/** The maximum number of decimals of a price. Even the prices of the cheapest coins don't have more. */
export const MOST_DIGITS = 12;

/** Returns how many decimals a price has. Ignores rounding errors, such as the last digits of 1.1300000000000001. */
export const decimalsOf = (price: number): number =>
  decimals(plainNumber(Number(price.toFixed(Math.abs(price) < 0.01 ? MOST_DIGITS : 8))));

/** Returns a step that fits the number: 1 at its last decimal, for example 0.01 for "0.05". */
export const lastDecimalStep = (value: string): number => Number(`1e-${decimals(value)}`);

/** Returns a price as a text for an input field, for example "1.10" for 1.1 with 2 `digits`. */
export const typedPrice = (price: number, digits: number): string => price.toFixed(digits);

/**
 * Adds `count` steps to a number, without rounding errors and within the limits. If `value` is empty, returns 0, or the
 * nearest limit if 0 isn't allowed.
 */
export function stepDecimal(value: string, step: number, count: number, min = -Infinity, max = Infinity): string {
  const places = Math.max(decimals(value), decimals(plainNumber(step)));
  const moved = value === "" ? Math.max(min, Math.min(0, max)) : Number(value) + step * count;
  return Math.min(Math.max(moved, min), max).toFixed(Math.min(places, 20));
}

/** Converts a number to a string without an exponent: 1e-8 becomes "0.00000001". */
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
