import { finiteOrNull, positiveOrNull } from "../../../state/numbers";

export interface StopOutInputs {
  side: string | null;
  entry: number | null;
  current: number | null;
  profit: number | null;
  equity: number | null;
  margin: number | null;
  /** The margin level at which the broker closes positions. 0.5 means that the equity is half of the margin. */
  stopOutLevel?: number;
}

/**
 * The stop-out price is estimated only if the price has moved at least this far since the entry, as a share of the
 * price. After a smaller move, the estimate would be too inaccurate.
 */
export const STOP_OUT_MIN_MOVE = 0.0002;

/** Estimates the price at which the broker would close the position, if nothing else changes the account's equity. */
export function estimateStopOutPrice(inputs: StopOutInputs): number | null {
  const { side, entry, current, profit, equity, margin, stopOutLevel = 0.5 } = inputs;
  const usable = [entry, current, margin, stopOutLevel].every((value) => positiveOrNull(value) !== null);
  if (!usable || finiteOrNull(profit) === null || finiteOrNull(equity) === null) return null;
  const [from, now, money, capital] = [entry, current, profit, equity] as [number, number, number, number];
  const stopEquity = stopOutLevel * (margin as number);
  const move = now - from;
  if (capital <= stopEquity || Math.abs(move) / now < STOP_OUT_MIN_MOVE) return null;
  const perUnit = money / move;
  const fits = side === "buy" ? perUnit > 0 : side === "sell" && perUnit < 0;
  return fits ? positiveOrNull(now + (stopEquity - capital) / perUnit) : null;
}
