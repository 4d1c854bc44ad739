import { finiteOrNull, positiveOrNull } from "../../state/numbers";
import type { CryptoPosition, CryptoSymbolRule } from "../../state/server/crypto-types";
import { digitsOfPrice, formatMoney, formatPrice, formatSize } from "../../ui/format";

type Maybe = number | null | undefined;

/** Returns the profit of the closed parts of an open position, after funding and fees. Null if a figure is missing. */
export function netRealizedPnl({ achievedProfits, totalFee, deductedFee }: Partial<CryptoPosition>): number | null {
  const [profit, funding, fees] = [achievedProfits, totalFee, deductedFee].map(finiteOrNull);
  return profit == null || funding == null || fees == null ? null : profit + funding - fees;
}

/**
 * Returns how many decimals to show for a price of a pair. While the pair's rules aren't known, the number follows from
 * the price itself, because two decimals would turn the price of a cheap coin into 0.00.
 */
export const pairDigits = (rule: CryptoSymbolRule | null, price: number): number =>
  rule?.pricePrecision ?? digitsOfPrice(price, 2);

/** Formats a price with `digits` decimals. Default: all decimals. A price of 0 counts as missing. */
export const formatCryptoPrice = (value: Maybe, digits?: number): string => formatPrice(positiveOrNull(value), digits);

export const formatCryptoSize = (value: Maybe): string => formatSize(value, 6);

/** Returns a position's leverage without "×". Not every exchange reports it. */
export const formatLeverage = (value: Maybe): string => String(positiveOrNull(value) ?? "—");

/** Formats a fee. Exchanges report a paid fee as a positive number, but it is shown as a negative one. */
export const formatFee = (value: Maybe): string => formatMoney(typeof value === "number" ? -value : value);
