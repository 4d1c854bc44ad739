import { kitTime } from "../../chart/kit";
import type { Pane } from "../../chart/pane";
import { inView, SeriesLayer } from "../../chart/series-layer";
import type { Candle } from "../../state/types";
import type { Pressure } from "./pressure-bars";

export interface ShownPressure {
  marks: ReadonlyMap<number, Pressure>;
  /** The chart's own list of bars. Read `current` at each repaint, because live prices change the newest candle. */
  bars: { readonly current: readonly Candle[] };
  /** The colours of the candles' outlines: `bull` for rising candles, and `bear` for falling ones. */
  bull: string;
  bear: string;
}

const COLOURS: Readonly<Record<Pressure, string>> = { kauf: "#22d3ee", verkauf: "#e879f9" };

export const createPressureLayer = () => new SeriesLayer<ShownPressure>({ paint: { normal: paint } });

function paint({ context, chart, series }: Pane, { marks, bars, bull, bear }: ShownPressure): void {
  if (marks.size === 0) return;
  const scale = chart.timeScale();
  const { body, outline } = pressureWidths(scale.options().barSpacing);
  for (const { time, open, high, low, close } of inView(chart, bars.current, 1)) {
    const side = marks.get(time);
    const x = side && scale.timeToCoordinate(kitTime(time));
    if (!side || typeof x !== "number") continue;
    const [yOpen, yHigh, yLow, yClose] = [open, high, low, close].map((price) => series.priceToCoordinate(price));
    if (typeof yOpen !== "number" || typeof yClose !== "number") continue;
    if (typeof yHigh !== "number" || typeof yLow !== "number") continue;
    const top = Math.min(yOpen, yClose);
    const height = Math.max(1, Math.abs(yOpen - yClose));
    const left = Math.round(x - body / 2);
    context.fillStyle = COLOURS[side];
    context.fillRect(Math.round(x) - 0.5, yHigh, 1, Math.max(1, yLow - yHigh));
    context.fillRect(left, top, body, height);
    if (outline === 0 || height < 3) continue;
    context.strokeStyle = close >= open ? bull : bear;
    context.lineWidth = outline;
    context.strokeRect(left + outline / 2, top + outline / 2, body - outline, height - outline);
  }
}

/** Returns the widths of a candle's body and of its outline, in px. */
export function pressureWidths(barSpacing: number): { body: number; outline: number } {
  const body = Math.max(1, Math.floor(barSpacing * 0.8));
  // Draw no outline around a narrow body, because the outline would cover the body's colour.
  return { body, outline: body >= 6 ? 2 : 0 };
}
