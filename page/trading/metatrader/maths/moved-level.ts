import { isNearer } from "../../../state/numbers";
import type { PositionLevel } from "../chart/chart-mt-position";
import { isOnItsSide } from "./sl-tp-maths";

export interface MovedLevel {
  side: string | null;
  level: PositionLevel;
  price: number;
  /** The market; unknown without bars, and then nothing is checked. */
  current: number | undefined;
  stopDistance: number;
}

/** The text key of what is wrong with a level that was dragged there, null when nothing is. */
export function checkMovedLevel({ side, level, price, current, stopDistance }: MovedLevel): string | null {
  if (!current || (side !== "buy" && side !== "sell")) return null;
  if (!isOnItsSide(level, side === "buy", price, current))
    return `chart.posMod${level === "sl" ? "Sl" : "Tp"}Side${side === "buy" ? "Buy" : "Sell"}`;
  return stopDistance > 0 && isNearer(current, price, stopDistance) ? "chart.posModTooClose" : null;
}
