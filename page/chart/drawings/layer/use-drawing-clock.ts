import { useLasting } from "../../../state/use-lasting";
import { aheadOfNames } from "../../bar-time";
import type { ChartOverlayProps } from "../../contract";
import { useBarsAhead } from "../../use-bars-ahead";

/**
 * Whether drawings have their true places. "coming": the account is about to tell its clock with its first prices, and for
 * that moment nothing is drawn at a wrong candle; "guessed": it has none, as on a closed market.
 */
export type DrawingClock = "known" | "coming" | "guessed";

const PATIENCE_MS = 5000;

export function useDrawingClock(chart: ChartOverlayProps): DrawingClock {
  const isUnknown = useBarsAhead(chart) === null && aheadOfNames(null, chart.timeframe) !== 0;
  const isLate = useLasting(PATIENCE_MS, isUnknown && chart.barsTick > 0);
  return !isUnknown ? "known" : isLate ? "guessed" : "coming";
}
