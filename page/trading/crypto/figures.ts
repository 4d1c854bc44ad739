import { finiteOrNull, positiveOrNull } from "../../state/numbers";
import type { CryptoPosition } from "../../state/server/crypto-types";
import { formatMoney, formatPrice, formatSize } from "../../ui/format";

type Maybe = number | null | undefined;

/** What the closed parts of an open position have brought, with all that was paid for it. */
export function netRealizedPnl({ achievedProfits, totalFee, deductedFee }: Partial<CryptoPosition>): number | null {
  const [profit, funding, fees] = [achievedProfits, totalFee, deductedFee].map(finiteOrNull);
  return profit == null || funding == null || fees == null ? null : profit + funding - fees;
}

/** With the digits of its pair or chart, else all that the price has. An exchange writes 0 for none. */
export const formatCryptoPrice = (value: Maybe, digits?: number): string => formatPrice(positiveOrNull(value), digits);

export const formatCryptoSize = (value: Maybe): string => formatSize(value, 6);

/** Fees come as what was paid. */
export const formatFee = (value: Maybe): string => formatMoney(typeof value === "number" ? -value : value);
