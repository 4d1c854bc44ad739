import { finiteOrNull, positiveOrNull } from "../../state/numbers";
import type { CryptoPosition } from "../../state/server/crypto-types";
import { digitsOfPrice, formatMoney, formatPrice, formatSize } from "../../ui/format";

type Maybe = number | null | undefined;

const NONE = "—";

/** What the closed parts of an open position have brought, with all that was paid for it. */
export function netRealizedPnl({ achievedProfits, totalFee, deductedFee }: Partial<CryptoPosition>): number | null {
  const [profit, funding, fees] = [achievedProfits, totalFee, deductedFee].map(finiteOrNull);
  return profit == null || funding == null || fees == null ? null : profit + funding - fees;
}

/** On tables, pills and chips alike. `digits`: those of the pair or its chart, where they are known. */
export function formatCryptoPrice(value: Maybe, digits?: number): string {
  const price = positiveOrNull(value);
  if (price === null) return NONE;
  return formatPrice(price, digitsOfPrice(price, digits ?? (price < 1 ? 5 : price < 20 ? 4 : 2)));
}

export const formatCryptoSize = (value: Maybe): string => formatSize(value, 6);

/** Fees come as what was paid. */
export const formatFee = (value: Maybe): string => formatMoney(typeof value === "number" ? -value : value);
