import { priceDigits } from "../../state/accounts/symbols/price-digits";
import { formatDateTime } from "../../texts/times";
import { formatPrice } from "../../ui";

const NONE = "—";

export const formatPendingTime = (ms: number | null): string => (ms !== null && ms > 0 ? formatDateTime(ms) : NONE);

const HAS_ZONE = /^\d{4}-\d\d-\d\dT.*(Z|[+-]\d\d:\d\d)$/;

/** Returns the time in the user's time zone. If the text names no zone, returns the broker's own time unchanged. */
export function orderTime(text: string | null): string {
  if (!text?.trim()) return NONE;
  return HAS_ZONE.test(text) ? formatDateTime(text) : text;
}

export const formatOrderPrice = (symbol: string, connectionId: string | null, price: number | null): string =>
  formatPrice(price, priceDigits(symbol, connectionId, price ?? 0));

export const secondsOf = (ageMs: number): number => Math.max(0, Math.round(ageMs / 1000));
