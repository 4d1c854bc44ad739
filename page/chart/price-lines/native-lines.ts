import type { IPriceLine } from "lightweight-charts";
import { blend } from "../chart-look";
import { type CandleSeries, quietly } from "../kit";
import type { PriceLine } from "../price-line";
import { isPlanned, priceLineColor, priceLineStyle, priceLineWidth } from "./look";
import { priceLineShortLabel } from "./texts";

interface Drawn {
  line: IPriceLine;
  shown: string;
}

/** The chart kit's own lines with their axis labels, for one series. */
export class NativeLines {
  private readonly _drawn = new Map<string, Drawn>();

  constructor(private readonly _series: CandleSeries) {}

  /** `background` is the chart's. */
  sync(lines: readonly PriceLine[], background: string): void {
    // The kit paints in the order of creation: an entry must come after the break-even that belongs to it.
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
    // The pill says it already, and a name would lie over the newest candles: only where the user wants it twice.
    const title = line.schildOrt === "beide" ? priceLineShortLabel(line) : "";
    const shown = `${line.price}:${title}:${line.kind}:${axisLabelColor}`;
    const drawn = this._drawn.get(line.id);
    if (drawn?.shown === shown) return;
    const options = {
      price: line.price,
      color,
      axisLabelColor,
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
 * The kit pulls axis labels that crowd together outside of the view into it, to prices where they don't belong: a far stop
 * would seem near. So a level has its label only while it is in view itself.
 */
export function labelLevelsInView(series: CandleSeries): void {
  const height = series.getPane().getHeight();
  const taken: number[] = [];
  for (const line of series.priceLines()) {
    const { price, lineVisible, axisLabelVisible } = line.options();
    const y = series.priceToCoordinate(price) ?? -1;
    const isInView = y >= 0 && y <= height && taken.every((other) => Math.abs(other - y) >= LABEL_HEIGHT);
    if (isInView && (lineVisible || axisLabelVisible)) taken.push(y);
    // The label of the newest price has no line.
    if (lineVisible && isInView !== axisLabelVisible) line.applyOptions({ axisLabelVisible: isInView });
  }
}

const LABEL_HEIGHT = 21;
const BE = "crypto-be-";
const ENTRY = "crypto-entry-";
