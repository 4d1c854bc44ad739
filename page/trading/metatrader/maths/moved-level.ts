import { isNearer } from "../../../state/numbers";
import type { PositionLevel } from "../chart/chart-mt-position";
import { isOnItsSide } from "./sl-tp-maths";

export interface MovedLevel {
  side: string | null;
  level: PositionLevel;
  price: number;
  /** The market price. If the price is unknown, nothing is checked. */
  current: number | undefined;
  stopDistance: number;
}

/** Returns the text key of the error if a stop or target can't be moved to this price, otherwise null. */
export function checkMovedLevel({ side, level, price, current, stopDistance }: MovedLevel): string | null {
  if (!current || (side !== "buy" && side !== "sell")) return null;
  if (!isOnItsSide(level, side === "buy", price, current))
    return `chart.posMod${level === "sl" ? "Sl" : "Tp"}Side${side === "buy" ? "Buy" : "Sell"}`;
  return stopDistance > 0 && isNearer(current, price, stopDistance) ? "chart.posModTooClose" : null;
}
