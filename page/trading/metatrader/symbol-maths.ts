import { decimalsOf, powerOfTenth } from "../../state/numbers";

/**
 * What a symbol's name alone tells of it. Digits and point count only where the broker's own record has none; pip size
 * and pip value always come from here, so risk-sized lots rest on rough US-dollar amounts.
 */

type Row = readonly [name: RegExp, value: number];

const PIP_SIZES: readonly Row[] = [
  [/JPY|^XA[UG]/, 0.01],
  [/^(BTC|ETH|SOL|LTC|XRP|DOGE|NAS|US30|US500|SPX|DAX|UK)/, 1],
];

const PIP_VALUES: readonly Row[] = [
  [/JPY$/, 9.1],
  [/^XAU/, 10],
  [/^XAG/, 5],
  [/^(BTC|ETH|NAS|US30|US500|SPX|DAX)/, 1],
];

const DIGITS: readonly Row[] = [
  [/JPY/, 3],
  [/^(EUR|GBP|AUD|NZD|USD|CHF|CAD)/, 5],
];

const lookUp = (table: readonly Row[], symbol: string, otherwise: number): number => {
  const name = symbol.toUpperCase();
  return table.find(([pattern]) => pattern.test(name))?.[1] ?? otherwise;
};

export const pipSize = (symbol: string): number => lookUp(PIP_SIZES, symbol, 0.0001);

/** US dollars per lot and pip. */
export const pipValuePerLot = (symbol: string): number => lookUp(PIP_VALUES, symbol, 10);

export const symbolDigits = (symbol: string): number => lookUp(DIGITS, symbol, 2);

export const symbolPoint = (symbol: string): number => powerOfTenth(symbolDigits(symbol));

export function pointFromDigits(digits: number | null | undefined): number | null {
  if (typeof digits !== "number" || !Number.isFinite(digits)) return null;
  const whole = Math.round(digits);
  return whole >= 0 && whole <= 10 ? powerOfTenth(Math.abs(whole)) : null;
}

/** The lot a user typed, as it is sent. */
export function roundLots(lots: number): number {
  if (!Number.isFinite(lots) || lots <= 0) return 0;
  return Math.max(0.01, Math.round(lots * 100) / 100);
}

/** Down to a whole number of steps: a lot rounded up would risk more than was asked. */
export function floorToVolumeStep(value: number, step: number): number {
  if (!(step > 0)) return value;
  // Without the addend 0.3 / 0.1 would fall to the step below.
  return Number((Math.floor(value / step + 1e-9) * step).toFixed(Math.max(2, decimalsOf(step))));
}
