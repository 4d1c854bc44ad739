import { kitTime } from "../../chart/kit";
import type { Pane } from "../../chart/pane";
import type { BarRange } from "../../chart/price-chart/visible-bars";
import { SeriesLayer } from "../../chart/series-layer";
import { textBox } from "../../chart/texts/paint-texts";
import type { TextRoom } from "../../chart/texts/text-room";
import type { Candle } from "../../state/types";
import { KeptPicture } from "../canvas/kept-picture";
import type { OrderflowUnit } from "../source/orderflow-store";
import type { FootprintAnalysis } from "./footprint-candle";
import {
  type Canvas2D,
  type Column,
  type FootprintColours,
  NUMBERS_FROM_HEIGHT,
  paintEmptyMark,
  paintFootprint,
} from "./footprint-column";
import type { FootprintSettings } from "./footprint-store";
import type { Footprints } from "./footprints";
import type { Seconds } from "./trade-gaps";

export interface ShownFootprints {
  footprints: Footprints;
  settings: FootprintSettings;
  unit: OrderflowUnit;
  /** The bars of the chart, from the oldest to the newest. */
  bars: { readonly current: readonly Candle[] };
  visibleBars(): BarRange | null;
  colours: FootprintColours;
  /** Describes the missing trades of the bar that begins at `begin`, in the user's language. */
  missingText(begin: number, missing: Seconds): string;
}

/** The width of a column as a share of the bar spacing. `WIDEST_COLUMN` limits it. */
const COLUMN_SHARE = 0.9;
const WIDEST_COLUMN = 110;
/** Columns narrower than this, in px, have no numbers. */
const NUMBERS_FROM_WIDTH = 34;
const LEAST_HEIGHT = 3;
const MISSING_FONT = "10px monospace";
const MISSING_HEIGHT = 13;
const MISSING_GAP = 2;
const MISSING_REACH = 60;
/** The distance between the candle and the text below it, in px. The candle's delta is written in between. */
const BELOW_DELTA = 20;
/** The most price bands that are painted for all candles together. If there are more, the oldest candles get none. */
const MAX_BUCKETS = 600;

/** Creates the chart layer that shows how much was bought and sold at each price of a candle. */
export function createFootprintLayer() {
  const settled = new KeptPicture();
  return new SeriesLayer<ShownFootprints>({
    paint: { normal: (pane, shown) => paint(pane, shown, settled) },
    // The rank decides which texts are placed first. `writeMissing` writes a notice about missing trades. Its rank
    // comes after "trades", because the texts about large trades need the same space and are more important.
    texts: { rank: "patterns", write: writeMissing },
  });
}

/**
 * If bars are narrower than `LEAST_SPACING` px, they are widened to `GOOD_SPACING` px, so that the numbers can be read.
 */
export const LEAST_SPACING = Math.ceil(NUMBERS_FROM_WIDTH / COLUMN_SHARE);
export const GOOD_SPACING = Math.round(46 / COLUMN_SHARE);

interface Place {
  x: number;
  bar: Candle;
  footprint: FootprintAnalysis | null;
}

/**
 * Paints all footprints. Only the newest candle changes with each price, so `settled` keeps a painted picture of the
 * others.
 */
function paint(pane: Pane, shown: ShownFootprints, settled: KeptPicture): void {
  const { footprints, settings, unit, bars, colours } = shown;
  footprints.hasUnpainted = false;
  if (footprints.isEmpty) return;
  const { chart, series, context, width: paneWidth, height } = pane;
  const width = Math.min(WIDEST_COLUMN, Math.max(2, chart.timeScale().options().barSpacing * COLUMN_SHARE));
  const hasNumbers = settings.showNumbers && width >= NUMBERS_FROM_WIDTH;
  const pixel = 1 / context.getTransform().a;
  const places = placesOf(pane, shown, hasNumbers ? NUMBERS_FROM_HEIGHT : LEAST_HEIGHT);
  const paintOn = (target: Canvas2D, { x, bar, footprint }: Place) => {
    const column: Column = { context: target, series, height, x, width, hasNumbers, unit, colours, pixel };
    if (footprint) paintFootprint(column, bar, footprint);
    else if (hasNumbers) paintEmptyMark(column, bar);
  };

  const newest = places.at(-1)?.bar === bars.current.at(-1) ? places.pop() : undefined;
  const first = places[0];
  if (first) {
    const scale = [series.priceToCoordinate(first.bar.low), series.priceToCoordinate(first.bar.low * 1.01)];
    const made = [...scale, width, hasNumbers, unit, colours, ...places.flatMap((place) => Object.values(place))];
    settled.paint(context, paneWidth, height, made, (sheet) => {
      for (const place of places) paintOn(sheet, place);
    });
  }
  if (newest) paintOn(context, newest);
}

function placesOf({ chart, series }: Pane, shown: ShownFootprints, leastRow: number): Place[] {
  const { footprints, settings, bars, visibleBars } = shown;
  const places: Place[] = [];
  const view = visibleBars();
  if (!view) return places;
  let room = MAX_BUCKETS;
  for (let at = view.to; at >= view.from; at--) {
    const bar = bars.current[at] as Candle;
    const x = chart.timeScale().timeToCoordinate(kitTime(bar.time));
    const top = series.priceToCoordinate(bar.high);
    const bottom = series.priceToCoordinate(bar.low);
    if (x === null || top === null || bottom === null) continue;
    const buckets = fittingBuckets(settings.bucketsPerCandle, Math.abs(bottom - top) / leastRow);
    // Paint the running candle's footprint even if trades are missing, because `writeMissing` writes beside it what is
    // missing.
    const isRunning = at === bars.current.length - 1;
    const footprint = footprints[isRunning ? "of" : "wholeOf"](bar, buckets, settings.imbalanceRatio);
    room -= footprint?.buckets.length ?? 0;
    if (room < 0) break;
    places.push({ x, bar, footprint });
  }
  return places.reverse();
}

/** Writes which trades the running candle lacks. The text is near the candle, or at the bottom if there is no room. */
function writeMissing(room: TextRoom, { context, chart, series }: Pane, shown: ShownFootprints): void {
  const { footprints, bars, colours } = shown;
  const bar = bars.current.at(-1);
  const missing = bar && footprints.missingIn(bar.time);
  const x = missing && chart.timeScale().timeToCoordinate(kitTime(bar.time));
  if (!missing || typeof x !== "number") return;
  const text = shown.missingText(bar.time, missing);
  const look = { font: MISSING_FONT, colour: colours.ink };
  const [top, bottom] = [bar.high, bar.low].map((price) => Number(series.priceToCoordinate(price)));
  const places = [Number(bottom) + BELOW_DELTA, Number(top) - MISSING_HEIGHT].map((y) =>
    textBox(context, text, look, { x, align: "center", y, height: MISSING_HEIGHT }),
  );
  const [below] = places;
  const near = places.flatMap((box) => room.aboveOrBelow(box, MISSING_GAP, MISSING_REACH));
  if (room.write(text, look, near) || !below) return;
  const lowest = room.ground.height - MISSING_HEIGHT;
  room.texts.push({ text, look, box: { ...below, top: lowest, bottom: lowest + MISSING_HEIGHT } });
}

/**
 * Returns how many price bands a candle gets: `wanted`, or the largest divisor of `wanted` that fits. `rows` is the
 * number of bands for which the candle is high enough.
 */
export function fittingBuckets(wanted: number, rows: number): number {
  let count = wanted;
  while (count > 1 && (count > rows || wanted % count !== 0)) count--;
  return count;
}
