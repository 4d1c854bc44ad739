/*
 * Estimates the price at which a futures position would be liquidated, and decides whether a
 * planned order or a changed leverage calls for such an estimate. The preview first works out
 * which position would result, then hands its size, entry and margin mode to the estimate.
 * Failures are returned as reasons instead of being thrown: the estimate has its own set, which
 * the preview reduces to "not_computable". Nothing is stored between calls.
 */
import { isPositive } from "../../../state/numbers";

/**
 * The maintenance margin that is assumed if the real one isn't known, as a share of the position's value. Needed to
 * estimate the liquidation price of a planned position, because exchanges give this price only for open positions.
 */
export const MAINTENANCE_RATE_DEFAULT = 0.004;

type Side = "long" | "short";

/**
 * Checking `price` for null is enough to narrow the type: `reason` exists only without a price.
 */
export type LiquidationEstimate = { estimate: true } & (
  | { price: number; confidence: "good" | "rough" }
  | { price: null; confidence: "none"; reason: "no_size" | "no_price" | "no_leverage" | "no_balance" }
);

export interface LiquidationInput {
  side: Side;
  entryPrice: number;
  /** The number of coins. */
  size: number;
  /**
   * Used only with isolated margin.
   */
  leverage: number;
  /**
   * Any value other than "isolated" is calculated as cross margin.
   */
  marginMode: string;
  /**
   * Counts as 0 if missing. The default rate is filled in by the preview, not here.
   */
  maintenanceRate?: number | undefined;
  /**
   * Used only with cross margin, where a missing balance gives "no_balance".
   */
  availableBalance?: number | null | undefined;
  hasOtherPositions?: boolean;
}

/**
 * Solves for the price at which the margin plus the profit or loss equals the maintenance margin.
 * With isolated margin, the margin is the entry value divided by the leverage; with cross margin,
 * it is the whole available balance.
 */
export function estimateLiquidationPrice(input: LiquidationInput): LiquidationEstimate {
  const { side, entryPrice, size, leverage, marginMode, availableBalance, hasOtherPositions = false } = input;
  if (!isPositive(size)) return unknown("no_size");
  if (!isPositive(entryPrice)) return unknown("no_price");
  const rate = Math.max(0, finiteOr(input.maintenanceRate, 0));
  const direction = side === "long" ? 1 : -1;
  if (marginMode === "isolated") {
    // The 0 for an unusable leverage fails the check below, as does a long whose leverage is so
    // far below 1 that the price would be negative.
    const price = isPositive(leverage) ? entryPrice * (1 - direction * (1 / leverage - rate)) : 0;
    return price > 0 ? { price, estimate: true, confidence: "good" } : unknown("no_leverage");
  }
  const balance = availableBalance ?? 0;
  // Follows from balance + direction × size × (price - entry) = rate × size × price.
  const price = (entryPrice * size - direction * balance) / (size * (1 - direction * rate));
  if (!isPositive(balance) || !isPositive(price)) return unknown("no_balance");
  return { price, estimate: true, confidence: hasOtherPositions ? "rough" : "good" };
}

const unknown = (reason: "no_size" | "no_price" | "no_leverage" | "no_balance") =>
  ({ price: null, estimate: true, confidence: "none", reason }) as const;

export interface OpenPosition {
  side: Side;
  size: number;
  entryPrice: number;
  leverage: number;
  marginMode: string;
}

export interface LiquidationPreviewInput {
  market: "spot" | "futures";
  action: "open" | "close";
  side: Side;
  /** The number of coins. */
  plannedSize: number;
  entryPrice: number;
  selectedLeverage: number;
  accountMarginMode: "crossed" | "isolated" | null;
  availableUsdt: number | null | undefined;
  openPosition: OpenPosition | null;
  maintenanceRate?: number | undefined;
  hasOtherPositions: boolean;
}

export type NoPreviewReason =
  | "not_futures"
  | "closing"
  | "cross_no_effect"
  | "unchanged"
  | "no_size"
  | "no_price"
  | "opposite_side"
  | "not_computable";

export type LiquidationPreview =
  | { mode: "none"; reason: NoPreviewReason }
  /**
   * The previewed position. "leverage": the current position, with the leverage that the user has selected. "open": the
   * position as it would be after the planned order.
   */
  | { mode: "leverage" | "open"; result: LiquidationEstimate; leverage: number; size: number; entryPrice: number };

/**
 * The order of the checks decides which reason is reported if several apply. Without a planned
 * size, only a changed leverage of the open position can give a preview.
 */
export function liquidationPreview(input: LiquidationPreviewInput): LiquidationPreview {
  const { market, action, side, plannedSize, entryPrice, selectedLeverage: leverage, openPosition: open } = input;
  if (market !== "futures") return none("not_futures");
  if (action === "close") return none("closing");
  // An open position keeps its own margin mode, even if the account is now set to another one.
  const marginMode = open?.marginMode ?? input.accountMarginMode ?? "isolated";
  const preview = (mode: "leverage" | "open", of: Side, size: number, entry: number): LiquidationPreview => {
    const result = estimateLiquidationPrice({
      side: of,
      entryPrice: entry,
      size,
      leverage,
      marginMode,
      maintenanceRate: finiteOr(input.maintenanceRate, MAINTENANCE_RATE_DEFAULT),
      availableBalance: input.availableUsdt,
      hasOtherPositions: input.hasOtherPositions,
    });
    return result.price === null ? none("not_computable") : { mode, result, leverage, size, entryPrice: entry };
  };

  if (!isPositive(plannedSize)) {
    if (!open) return none("no_size");
    // The cross formula doesn't contain the leverage, so selecting another one would give the same
    // price.
    if (marginMode === "crossed") return none("cross_no_effect");
    return leverage === open.leverage ? none("unchanged") : preview("leverage", open.side, open.size, open.entryPrice);
  }
  if (!isPositive(entryPrice)) return none("no_price");
  if (!open) return preview("open", side, plannedSize, entryPrice);
  // An order against the open position isn't merged with it, so the average below only ever joins
  // positions of one side.
  if (open.side !== side) return none("opposite_side");
  const size = open.size + plannedSize;
  // The entry is weighted by size: 1 coin at 100 plus 1 at 200 gives 2 at 150.
  return preview("open", side, size, (open.size * open.entryPrice + plannedSize * entryPrice) / size);
}

const none = (reason: NoPreviewReason) => ({ mode: "none", reason }) as const;

const finiteOr = (value: number | null | undefined, fallback: number) =>
  typeof value === "number" && Number.isFinite(value) ? value : fallback;

/**
 * Negative below the reference: 90 against 100 gives -10. Null if the reference can't serve as a
 * divisor.
 */
export const signedDistancePercent = (price: number, reference: number): number | null =>
  Number.isFinite(price) && isPositive(reference) ? ((price - reference) / reference) * 100 : null;
