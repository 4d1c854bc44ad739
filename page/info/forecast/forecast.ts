import { isRecord } from "../../../src/page-api/is-record";
import type { LoadCandles } from "../../chart/symbol-candles";
import { finiteOrNull, textOrNull } from "../../state/numbers";
import { apiClient } from "../../state/server/api-client";
import { wallNow } from "../../state/when";

export interface Forecast {
  expected: number;
  lower: number;
  upper: number;
  lastClose: number;
  /** In percent. */
  confidence: number;
  /** The name of the model. */
  backend: string;
  /** The time of the forecast in ms, by the computer's clock. */
  madeAt: number;
}

const BARS = 200;
const MIN_BARS = 60;
const HORIZON = 5;

export const NO_CANDLES = "ai.errNoData";

/** Requests a forecast for the next candles. Returns the text key of the error message if there is no forecast. */
export async function askForecast(
  symbol: string,
  tf: string,
  loadCandles: LoadCandles,
  signal: AbortSignal,
): Promise<Forecast | string> {
  try {
    const candles = await loadCandles(tf, BARS, signal);
    if (candles.length < MIN_BARS) return NO_CANDLES;
    const bars = candles.map(({ open, high, low, close, volume }) => ({
      o: open,
      h: high,
      l: low,
      c: close,
      v: volume ?? 0,
    }));
    const answer = await apiClient.post(
      "/api/bridge/predictions",
      { symbol, tf, bars, horizon: HORIZON },
      undefined,
      signal,
    );
    return readForecast(answer) ?? (isOffline(answer) ? "ai.errOffline" : "ai.errUnavailable");
  } catch {
    return "ai.errUnavailable";
  }
}

const isOffline = (answer: unknown) => isRecord(answer) && answer.reason === "tavrin_brain_offline";

/** Returns null if a figure is missing, because the other figures are useless without it. */
function readForecast(answer: unknown): Forecast | null {
  const { forecast } = isRecord(answer) ? answer : {};
  if (!isRecord(forecast)) return null;
  const [expected, lower, upper, lastClose, confidence] = [
    forecast.expected,
    forecast.lower,
    forecast.upper,
    forecast.lastClose,
    forecast.confidence,
  ].map(finiteOrNull);
  if (expected == null || lower == null || upper == null || lastClose == null || confidence == null) return null;
  const backend = textOrNull(forecast.backend) ?? "—";
  return { expected, lower, upper, lastClose, confidence, backend, madeAt: wallNow() };
}
