import { currentLanguage } from "../../texts";

const NONE = "—";

export const formatUsdCompact = (amount: number | null): string =>
  inDollars(amount, { notation: "compact", maximumFractionDigits: 2 });

/** Cheap coins need more decimals. */
export function formatUsdPrice(price: number | null): string {
  if (price === null || !(price > 0)) return NONE;
  const decimals = price >= 1000 ? 2 : price >= 1 ? 4 : 8;
  return inDollars(price, { minimumFractionDigits: 0, maximumFractionDigits: decimals });
}

/** Won or lost, always with its sign. */
export const formatUsdResult = (amount: number): string =>
  (amount < 0 ? "−" : "+") + formatUsdCompact(Math.abs(amount));

function inDollars(amount: number | null, form: Intl.NumberFormatOptions): string {
  if (amount === null || !Number.isFinite(amount)) return NONE;
  return amount.toLocaleString(currentLanguage(), { style: "currency", currency: "USD", ...form });
}
