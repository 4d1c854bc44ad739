import { currentLanguage } from "../../texts";

const NONE = "—";

/** Cheap coins need more decimals. */
export function formatUsdPrice(price: number | null): string {
  if (price === null || !(price > 0)) return NONE;
  const decimals = price >= 1000 ? 2 : price >= 1 ? 4 : 8;
  return inDollars(price, { minimumFractionDigits: 0, maximumFractionDigits: decimals });
}

function inDollars(amount: number | null, form: Intl.NumberFormatOptions): string {
  if (amount === null || !Number.isFinite(amount)) return NONE;
  return amount.toLocaleString(currentLanguage(), { style: "currency", currency: "USD", ...form });
}
