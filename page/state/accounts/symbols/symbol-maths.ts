import { decimalsOf, powerOfTenth } from "../../numbers";
import { plainName } from "./symbol-root";

/** What a symbol's name alone tells of it. Digits, point and contract count only where the broker says nothing. */

type Row<T> = readonly [name: RegExp, value: T];

const COIN = /^(BTC|ETH|SOL|LTC|XRP|DOGE)/;
const INDEX = /^([A-Z]{2,5}[1-9]\d{1,3}(?!\d)|NAS|SPX|DAX|USTEC)/;
const OIL = /OIL|^X?(BRENT|WTI)|^X(BR|TI)USD/;
const CURRENCY = "EUR|GBP|USD|JPY|CHF|AUD|NZD|CAD|SEK|NOK|DKK|PLN|CZK|HUF|SGD|HKD|CNH|MXN|ZAR|TRY";

const PIP_SIZES: readonly Row<number>[] = [
  [/JPY|^XA[UG]/, 0.01],
  [COIN, 1],
  [INDEX, 1],
  [OIL, 0.01],
  [/GAS/, 0.001],
];

const DIGITS: readonly Row<number>[] = [
  [/JPY/, 3],
  [/^(EUR|GBP|AUD|NZD|USD|CHF|CAD)/, 5],
];

/** Units in one lot where no broker has a larger one. Of an index or a coin it has 1 to 100 and more. */
const LOT_UNITS: readonly Row<number>[] = [
  [new RegExp(`^(${CURRENCY})(${CURRENCY})`), 100_000],
  [/^XAU/, 100],
  [/^XAG/, 5000],
  [/^(US|UK)?OIL|^X?(BRENT|WTI)|^X(BR|TI)USD/, 1000],
];

const INDEX_CURRENCIES: readonly Row<string>[] = [
  [/^(US|NAS|SPX)/, "USD"],
  [/^(DAX|DE|GER|EU|FRA)/, "EUR"],
  [/^UK/, "GBP"],
  [/^JP/, "JPY"],
];

function lookUp<T>(table: readonly Row<T>[], symbol: string): T | undefined {
  const name = plainName(symbol);
  return table.find(([pattern]) => pattern.test(name))?.[1];
}

export const isIndex = (symbol: string): boolean => INDEX.test(plainName(symbol));

export const pipSize = (symbol: string): number => lookUp(PIP_SIZES, symbol) ?? 0.0001;

/** Null where an order sized by it could lose more than was asked for. */
export const usualLotUnits = (symbol: string): number | null => lookUp(LOT_UNITS, symbol) ?? null;

/** The currency that the symbol's prices are counted in. */
export function quoteCurrency(symbol: string): string | null {
  const name = plainName(symbol);
  const quoted = new RegExp(`^[A-Z]{3,4}?(${CURRENCY})`).exec(name)?.[1];
  if (isIndex(name)) return lookUp(INDEX_CURRENCIES, name) ?? null;
  return quoted ?? (OIL.test(name) ? "USD" : null);
}

export const symbolDigits = (symbol: string): number => lookUp(DIGITS, symbol) ?? 2;

export const symbolPoint = (symbol: string): number => powerOfTenth(symbolDigits(symbol));

export function pointFromDigits(digits: number | null | undefined): number | null {
  if (typeof digits !== "number" || !Number.isFinite(digits)) return null;
  const whole = Math.round(digits);
  return whole >= 0 && whole <= 10 ? powerOfTenth(Math.abs(whole)) : null;
}

/** The finest volume that a lot is rounded to: a hundredth, or the step of a broker who takes less. */
export const finestLot = (step: number): number => (step > 0 && step < 0.01 ? step : 0.01);

/** The lot a user typed, as it is sent. */
export function roundLots(lots: number, step = 0): number {
  if (!Number.isFinite(lots) || lots <= 0) return 0;
  const finest = finestLot(step);
  return Math.max(finest, Number((Math.round(lots / finest) * finest).toFixed(8)));
}

/** Down to a whole number of steps: a lot rounded up would risk more than was asked. */
export function floorToVolumeStep(value: number, step: number): number {
  if (!(step > 0)) return value;
  // Without the addend 0.3 / 0.1 would fall to the step below.
  return Number((Math.floor(value / step + 1e-9) * step).toFixed(Math.max(2, decimalsOf(step))));
}
