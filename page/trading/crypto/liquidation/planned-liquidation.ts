import { finiteOrNull, isPositive, positiveOrNull } from "../../../state/numbers";
import type { CryptoPosition, CryptoPositionsReply, FuturesAccountMeta } from "../../../state/server/crypto-types";
import { type CrossTranche, crossLiquidationPrice, impliedMaintenanceRatio } from "./cross-liquidation";
import { type LiquidationPreview, liquidationPreview } from "./liquidation";

/** The order that is entered in the order panel, and what is known about the account. */
export interface PlannedPosition {
  pair: string;
  market: "spot" | "futures";
  action: "open" | "close";
  side: "long" | "short";
  /** The number of coins. */
  plannedSize: number;
  /** The limit price, or the current price for a market order. 0 if the price isn't known. */
  price: number;
  mid: number | null;
  selectedLeverage: number;
  account: FuturesAccountMeta | null | undefined;
  positions: CryptoPositionsReply | null;
}

export interface PlannedLiquidation {
  /** The liquidation price. Null if there is none, or if it can't be calculated. */
  price: number | null;
  isRough: boolean;
  preview: LiquidationPreview;
}

/**
 * Returns the liquidation price of the planned position. With cross margin, the price is exact if the exchange reports
 * the account's balance, and if the pair already has an open position whose liquidation price is known. Otherwise, the
 * price is an estimate.
 */
export function plannedLiquidation(plan: PlannedPosition): PlannedLiquidation {
  const { pair, market, action, side, account } = plan;
  const all = plan.positions?.futures?.positions ?? [];
  const ofPair = all.filter(({ symbol }) => symbol === pair);
  const open = ofPair.find(({ holdSide, size }) => holdSide === side && size > 0);
  const marginMode = marginModeOf(account?.marginMode);
  const preview = liquidationPreview({
    market,
    action: market === "futures" ? action : "open",
    side,
    plannedSize: plan.plannedSize,
    entryPrice: plan.price,
    selectedLeverage: plan.selectedLeverage,
    accountMarginMode: marginMode,
    availableUsdt: account?.availableUsdt,
    openPosition: open
      ? {
          side,
          size: open.size,
          entryPrice: open.openPriceAvg,
          leverage: open.leverage,
          marginMode: marginModeOf(open.marginMode) ?? "isolated",
        }
      : null,
    hasOtherPositions: all.length > ofPair.length || (ofPair.length > 0 && !open),
  });
  const estimate = preview.mode === "none" ? null : preview.result;
  const isCross = market === "futures" && action === "open" && marginMode === "crossed";
  const exact = isCross ? crossProjection(plan, ofPair) : null;
  // If only `exact.price` is null, the position can't be liquidated, so don't use the estimate. If `exact` itself is
  // null, the exact calculation wasn't possible.
  if (exact) return { price: exact.price, isRough: false, preview };
  return { price: estimate?.price ?? null, isRough: estimate?.confidence === "rough", preview };
}

/** Returns null if the exchange hasn't named the margin mode. The mode is then unknown, so don't assume one. */
export function marginModeOf(mode: unknown): "crossed" | "isolated" | null {
  if (mode === "crossed" || mode === "cross") return "crossed";
  return mode === "isolated" ? "isolated" : null;
}

/**
 * Calculates the exact liquidation price with cross margin. Returns null if the exchange's data isn't enough for that.
 * If `price` is null, the position has no liquidation price.
 */
function crossProjection(plan: PlannedPosition, ofPair: readonly CryptoPosition[]): { price: number | null } | null {
  const balance = finiteOrNull(plan.positions?.konto?.guthabenUsdt);
  const named = ofPair.find(({ liquidationPrice }) => isPositive(liquidationPrice ?? 0))?.liquidationPrice;
  if (balance === null || named === undefined) return null;
  const tranches: CrossTranche[] = ofPair.map(({ holdSide, size, openPriceAvg }) => ({
    seite: holdSide,
    menge: size,
    einstieg: openPriceAvg,
  }));
  const ratio = impliedMaintenanceRatio(tranches, balance, named);
  if (ratio === null) return null;
  const base = positiveOrNull(plan.price) ?? positiveOrNull(plan.mid);
  const planned =
    base !== null && isPositive(plan.plannedSize) ? withAdded(tranches, plan.side, plan.plannedSize, base) : tranches;
  return { price: crossLiquidationPrice(planned, balance, ratio) };
}

function withAdded(tranches: readonly CrossTranche[], side: "long" | "short", size: number, price: number) {
  const held = tranches.find(({ seite, menge }) => seite === side && menge > 0);
  const added = { seite: side, menge: size, einstieg: price };
  if (!held) return [...tranches, added];
  const menge = held.menge + size;
  const einstieg = (held.menge * held.einstieg + size * price) / menge;
  return tranches.map((tranche) => (tranche === held ? { ...held, menge, einstieg } : tranche));
}
