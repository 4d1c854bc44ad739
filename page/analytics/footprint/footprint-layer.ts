import { kitTime } from "../../chart/kit";
import type { BarRange } from "../../chart/price-chart/visible-bars";
import { type Pane, SeriesLayer } from "../../indicators/overlays/series-layer";
import type { Candle } from "../../state/types";
import type { OrderflowUnit } from "../source/orderflow-store";
import {
  type Column,
  type FootprintColours,
  NUMBERS_FROM_HEIGHT,
  paintEmptyMark,
  paintFootprint,
} from "./footprint-column";
import type { FootprintSettings } from "./footprint-store";
import type { Footprints } from "./footprints";

export interface ShownFootprints {
  footprints: Footprints;
  settings: FootprintSettings;
  unit: OrderflowUnit;
  /** The chart's own. */
  bars: { readonly current: readonly Candle[] };
  visibleBars(): BarRange | null;
  colours: FootprintColours;
}

/** Columns grow with the bars, up to the widest. */
const COLUMN_SHARE = 0.9;
const WIDEST_COLUMN = 110;
/** Narrower columns and lower rows carry no numbers. */
const NUMBERS_FROM_WIDTH = 34;
const LEAST_HEIGHT = 3;
/** Of all candles together, from the left. */
const MAX_BUCKETS = 600;

/** Over the candles. */
export const createFootprintLayer = () => new SeriesLayer<ShownFootprints>({ zOrder: "normal", paint });

/** Bars narrower than the first are widened to the second, so that the numbers can be read. */
export const LEAST_SPACING = Math.ceil(NUMBERS_FROM_WIDTH / COLUMN_SHARE);
export const GOOD_SPACING = Math.round(46 / COLUMN_SHARE);

function paint(pane: Pane, { footprints, settings, unit, bars, visibleBars, colours }: ShownFootprints): void {
  const view = visibleBars();
  if (!view || footprints.isEmpty) return;
  const { chart, series, context } = pane;
  const scale = chart.timeScale();
  const width = Math.min(WIDEST_COLUMN, Math.max(2, scale.options().barSpacing * COLUMN_SHARE));
  const hasNumbers = settings.showNumbers && width >= NUMBERS_FROM_WIDTH;
  const leastRow = hasNumbers ? NUMBERS_FROM_HEIGHT : LEAST_HEIGHT;
  const column: Column = { x: 0, width, hasNumbers, unit, colours, pixel: 1 / context.getTransform().a };
  let room = MAX_BUCKETS;
  for (let at = view.from; at <= view.to; at++) {
    const bar = bars.current[at] as Candle;
    const x = scale.timeToCoordinate(kitTime(bar.time));
    const top = series.priceToCoordinate(bar.high);
    const bottom = series.priceToCoordinate(bar.low);
    if (x === null || top === null || bottom === null) continue;
    const bucketsPerCandle = fittingBuckets(settings.bucketsPerCandle, Math.abs(bottom - top) / leastRow);
    const footprint = footprints.of(bar, bucketsPerCandle, settings.imbalanceRatio);
    room -= footprint?.buckets.length ?? 0;
    if (room < 0) return;
    column.x = x;
    if (footprint) paintFootprint(pane, column, bar, footprint);
    else if (hasNumbers) paintEmptyMark(pane, column, bar);
  }
}

/** As many as have room for their rows, and so that each wider band is several whole ones of those wanted. */
export function fittingBuckets(wanted: number, rows: number): number {
  let count = wanted;
  while (count > 1 && (count > rows || wanted % count !== 0)) count--;
  return count;
}
