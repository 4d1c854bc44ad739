import { decimalsOf, powerOfTenth } from "../../numbers";
import { plainName } from "./symbol-root";

/** What a symbol's name alone tells of it. */

type Row<T> = readonly [name: RegExp, value: T];

const CURRENCY = "EUR|GBP|USD|JPY|CHF|AUD|NZD|CAD|SEK|NOK|DKK|PLN|CZK|HUF|SGD|HKD|CNH|MXN|ZAR|TRY";
const INDEX =
  /^([A-Z]{2,5}[1-9]\d{1,3}(?!\d)|NAS|NDX|NSX|SPX|S&P|DAX|GDAXI|FDAX|USA?TEC|DJI|DOWJ|WALLST|GERMANY|FTSE|UKX|NIKKEI|N225|EUROST|HSI|HKIND|CHINA|RUSSELL)/;

/** Where the digits of its prices don't tell it. */
const PIP_SIZES: readonly Row<number>[] = [
  [/^(BTC|XBT|ETH|SOL|LTC|BCH|BNB)(USD|EUR|GBP|JPY)|^(BITCOIN|ETHEREUM)/, 1],
  [INDEX, 1],
  [/^(X?NG|NATG|NGAS)/, 0.001],
];

const DIGITS: readonly Row<number>[] = [
  [/JPY/, 3],
  [/^(EUR|GBP|AUD|NZD|USD|CHF|CAD)/, 5],
];

const OIL = /^(US|UK)?OIL|^X?(BRENT|WTI)|^X(BR|TI)USD/;

/** Units in one lot where no broker has a larger one. Of an index or a coin it has 1 to 100 and more. */
const LOT_UNITS: readonly Row<number>[] = [
  [new RegExp(`^(${CURRENCY})(${CURRENCY})`), 100_000],
  [/^XAU/, 100],
  [/^XAG/, 5000],
  [OIL, 1000],
];

/** Some brokers write #US30 or .US30Cash. */
const nameOf = (symbol: string): string => plainName(symbol).replace(/^[^A-Z0-9]+/, "");

function lookUp<T>(table: readonly Row<T>[], symbol: string): T | undefined {
  const name = nameOf(symbol);
  return table.find(([pattern]) => pattern.test(name))?.[1];
}

export const isIndex = (symbol: string): boolean => INDEX.test(nameOf(symbol));

/** Of a symbol whose prices have so many digits. Brokers write one more than a pip has, where they write three or five. */
export function pipSize(symbol: string, digits: number): number {
  const isFiner = digits >= 3 && digits % 2 === 1;
  return Math.max(powerOfTenth(digits), lookUp(PIP_SIZES, symbol) ?? powerOfTenth(isFiner ? digits - 1 : digits));
}

export interface UsualLot {
  units: number;
  /** In which its prices are counted. */
  currency: string;
}

/** Null where an order sized by it could lose more than was asked for. */
export function usualLot(symbol: string): UsualLot | null {
  const name = nameOf(symbol);
  const units = lookUp(LOT_UNITS, name);
  const currency = new RegExp(`^[A-Z]{3}(${CURRENCY})`).exec(name)?.[1] ?? (OIL.test(name) ? "USD" : null);
  return units && currency ? { units, currency } : null;
}

export const symbolDigits = (symbol: string): number => lookUp(DIGITS, symbol) ?? 2;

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
