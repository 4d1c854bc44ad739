import { decimalsNeeded } from "../../chart/price-texts";
import { formatDateTime } from "../../texts/times";
import { formatPrice } from "../../ui";
import { priceDecimals } from "../open/position-rules";

const NONE = "—";

export const formatPendingTime = (ms: number | null): string => (ms !== null && ms > 0 ? formatDateTime(ms) : NONE);

const HAS_ZONE = /^\d{4}-\d\d-\d\dT.*(Z|[+-]\d\d:\d\d)$/;

/** A broker writes its own time, which nobody can convert; only what names its zone is told in the user's. */
export function orderTime(text: string | null): string {
  if (!text?.trim()) return NONE;
  return HAS_ZONE.test(text) ? formatDateTime(text) : text;
}

/** With the decimals that the symbol's prices have elsewhere, and more where the order has them. */
export const formatOrderPrice = (symbol: string, price: number | null): string =>
  price === null ? NONE : formatPrice(price, decimalsNeeded([price], priceDecimals(symbol, price)));

export const secondsOf = (ageMs: number): number => Math.max(0, Math.round(ageMs / 1000));
