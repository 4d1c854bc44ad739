import { isPositive } from "../../../state/numbers";

/** A long or short position with cross margin. All such positions share the balance of the account. */
export interface CrossTranche {
  seite: "long" | "short";
  /** The number of coins. */
  menge: number;
  einstieg: number;
}

/**
 * Returns the price at which balance and profit only just cover the maintenance margin. `ratio` is the maintenance
 * margin as a share of the positions' value.
 */
export function crossLiquidationPrice(
  tranches: readonly CrossTranche[],
  balance: number,
  ratio: number,
): number | null {
  if (!Number.isFinite(balance) || !Number.isFinite(ratio) || ratio < 0) return null;
  const { atZero, total, net } = sumsOf(tranches, balance);
  const denominator = ratio * total - net;
  if (total === 0 || Math.abs(denominator) < 1e-9) return null;
  const price = atZero / denominator;
  return price > 0 ? price : null;
}

/** Calculates the maintenance margin as a share of the positions' value, from the exchange's liquidation price. */
export function impliedMaintenanceRatio(
  tranches: readonly CrossTranche[],
  balance: number,
  liquidationPrice: number,
): number | null {
  if (!Number.isFinite(balance) || !isPositive(liquidationPrice)) return null;
  const { atZero, total, net } = sumsOf(tranches, balance);
  const ratio = (atZero + net * liquidationPrice) / (total * liquidationPrice);
  return total > 0 && ratio >= 0 && ratio < 0.1 ? ratio : null;
}

/** `atZero` is what would be left of the balance at a price of 0. */
function sumsOf(tranches: readonly CrossTranche[], balance: number) {
  const sums = { atZero: balance, total: 0, net: 0 };
  for (const { seite, menge, einstieg } of tranches) {
    if (!isPositive(menge) || !isPositive(einstieg)) continue;
    const signed = seite === "long" ? menge : -menge;
    sums.total += menge;
    sums.net += signed;
    sums.atZero -= signed * einstieg;
  }
  return sums;
}
