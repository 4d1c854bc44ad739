import { useLasting } from "../../../state/use-lasting";
import { aheadOfNames } from "../../bar-time";
import type { ChartOverlayProps } from "../../contract";
import { useBarsAhead } from "../../use-bars-ahead";

/**
 * Whether the time zone of the account's candles is known, which is needed to draw at the right candles:
 * - "coming": the first prices will probably arrive soon and show the time zone. Until then, drawings that depend on a
 *   time are hidden.
 * - "guessed": no prices have arrived, as in a closed market, so the time zone of most brokers is assumed.
 */
export type DrawingClock = "known" | "coming" | "guessed";

const PATIENCE_MS = 5000;

export function useDrawingClock(chart: ChartOverlayProps): DrawingClock {
  const isUnknown = useBarsAhead(chart) === null && aheadOfNames(null, chart.timeframe) !== 0;
  const isLate = useLasting(PATIENCE_MS, isUnknown && chart.barsTick > 0);
  return !isUnknown ? "known" : isLate ? "guessed" : "coming";
}
