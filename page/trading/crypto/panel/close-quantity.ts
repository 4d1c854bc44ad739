import { formatDecimal, withoutDust } from "../decimal-text";

/** What a confirmation asks about; the quantity is the text that is sent. */
export interface AskedClose {
  position: string;
  quantity: string;
}

/** Null when nothing is left of it at the exchange's precision. */
export const shareOf = (available: number, percent: number, decimals: number): string | null =>
  formatDecimal(withoutDust((available * percent) / 100), decimals);

interface TypedQuantity {
  text: string;
  unit: "coin" | "usd";
  /** Null while it isn't known. */
  price: number | null;
  available: number;
  decimals: number;
}

/** The coins that were typed, as such or as their value; null unless they are a part of what can be closed. */
export function typedQuantity({ text, unit, price, available, decimals }: TypedQuantity): string | null {
  const coins = unit === "coin" ? Number(text) : price ? Number(text) / price : 0;
  return coins > 0 && coins <= withoutDust(available) ? formatDecimal(coins, decimals) : null;
}
