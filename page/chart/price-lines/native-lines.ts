import type { IPriceLine } from "lightweight-charts";
import { blend } from "../chart-look";
import { type CandleSeries, quietly } from "../kit";
import type { PriceLine } from "../price-line";
import { contrastOf, LINE_CONTRAST } from "../readable-colour";
import { isPlanned, priceLineColor, priceLineStyle, priceLineWidth } from "./look";
import { priceLineShortLabel } from "./texts";

interface Drawn {
  line: IPriceLine;
  shown: string;
}

/** Manages the chart library's price lines, with their axis labels, for one series. */
export class NativeLines {
  private readonly _drawn = new Map<string, Drawn>();

  constructor(private readonly _series: CandleSeries) {}

  /** Shows these lines and removes all others. `background` is the chart's background colour. */
  sync(lines: readonly PriceLine[], background: string): void {
    // The chart library paints lines in the order of their creation, so a new break-even line would cover the line of
    // the position's entry. Create the entry's line again after the break-even line.
    const newBreakEvens = new Set(
      lines.filter(({ id }) => id.startsWith(BE) && !this._drawn.has(id)).map(({ id }) => id),
    );
    for (const line of lines) {
      if (line.id.startsWith(ENTRY) && newBreakEvens.has(BE + line.id.slice(ENTRY.length))) this._remove(line.id);
      this._draw(line, background);
    }
    const kept = new Set(lines.map(({ id }) => id));
    for (const id of [...this._drawn.keys()]) if (!kept.has(id)) this._remove(id);
  }

  clear(): void {
    for (const id of [...this._drawn.keys()]) this._remove(id);
  }

  private _draw(line: PriceLine, background: string): void {
    const own = priceLineColor(line);
    const color = line.dim ? blend(own, 0.4, background) : own;
    const axisLabelColor = isPlanned(line) ? blend(color, 0.25, background) : color;
    // Without this colour, the chart library writes white prices on the bright green of targets.
    const isBright = (contrastOf("#ffffff", axisLabelColor) ?? LINE_CONTRAST) < LINE_CONTRAST;
    // Show the name on the axis only if the user wants that. The pill already has the name, and a name on the axis
    // covers the newest candles.
    const title = line.schildOrt === "beide" ? priceLineShortLabel(line) : "";
    const shown = `${line.price}:${title}:${line.kind}:${axisLabelColor}`;
    const drawn = this._drawn.get(line.id);
    if (drawn?.shown === shown) return;
    const options = {
      ...(line.source === "ki" && { id: AI }),
      price: line.price,
      color,
      axisLabelColor,
      axisLabelTextColor: isBright ? "#000000" : "",
      lineWidth: priceLineWidth(line),
      lineStyle: priceLineStyle(line),
      title,
    };
    quietly(() => {
      if (drawn) drawn.line.applyOptions(options);
      const native = drawn?.line ?? this._series.createPriceLine(options);
      this._drawn.set(line.id, { line: native, shown });
    });
  }

  private _remove(id: string): void {
    const drawn = this._drawn.get(id);
    this._drawn.delete(id);
    if (drawn) quietly(() => this._series.removePriceLine(drawn.line));
  }
}

/**
 * Shows the axis label of a price line only while the line is in view. The chart library moves labels that would
 * overlap. So it could move the label of a distant stop into view, and the stop would seem to be near.
 *
 * Of two labels that would overlap, only one is shown. The AI trader's lines come last, so that they never hide the
 * price of the user's own position or stop.
 */
export function labelLevelsInView(series: CandleSeries): void {
  const height = series.getPane().getHeight();
  const taken: number[] = [];
  const isOfAi = (line: IPriceLine) => Number(line.options().id === AI);
  for (const line of [...series.priceLines()].sort((one, other) => isOfAi(one) - isOfAi(other))) {
    const { price, lineVisible, axisLabelVisible } = line.options();
    const y = series.priceToCoordinate(price) ?? -1;
    const isInView = y >= 0 && y <= height && taken.every((other) => Math.abs(other - y) >= LABEL_HEIGHT);
    if (isInView && (lineVisible || axisLabelVisible)) taken.push(y);
    // Skip the label of the newest price, which has no visible line.
    if (lineVisible && isInView !== axisLabelVisible) line.applyOptions({ axisLabelVisible: isInView });
  }
}

const LABEL_HEIGHT = 21;
/** The id of all lines of the AI trader in the chart library. */
const AI = "ai";
const BE = "crypto-be-";
const ENTRY = "crypto-entry-";
