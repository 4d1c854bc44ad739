import type { IPriceLine } from "lightweight-charts";
import type { PriceLine } from "../contract";
import { type CandleSeries, quietly } from "../kit";
import { priceLineColor, priceLineStyle } from "./look";
import { priceLineShortLabel } from "./texts";

interface Drawn {
  line: IPriceLine;
  shown: string;
}

/** The chart kit's own lines with their axis labels, for one series. */
export class NativeLines {
  private readonly _drawn = new Map<string, Drawn>();
  private _lines: readonly PriceLine[] = [];
  private _namesAll = true;

  constructor(private readonly _series: CandleSeries) {}

  /** Without, the axis doesn't repeat what a pill says whole. */
  setNamesAll(namesAll: boolean): void {
    if (namesAll === this._namesAll) return;
    this._namesAll = namesAll;
    this.sync(this._lines);
  }

  sync(lines: readonly PriceLine[]): void {
    this._lines = lines;
    // The kit paints in the order of creation: an entry must come after the break-even that belongs to it.
    const newBreakEvens = new Set(
      lines.filter(({ id }) => id.startsWith(BE) && !this._drawn.has(id)).map(({ id }) => id),
    );
    for (const line of lines) {
      if (line.id.startsWith(ENTRY) && newBreakEvens.has(BE + line.id.slice(ENTRY.length))) this._remove(line.id);
      this._draw(line);
    }
    const kept = new Set(lines.map(({ id }) => id));
    for (const id of [...this._drawn.keys()]) if (!kept.has(id)) this._remove(id);
  }

  clear(): void {
    for (const id of [...this._drawn.keys()]) this._remove(id);
  }

  private _draw(line: PriceLine): void {
    const name = priceLineShortLabel(line);
    const title = line.exactLabel && name === line.label && !this._namesAll ? "" : name;
    const shown = `${line.price}:${title}:${line.kind}:${line.source}`;
    const drawn = this._drawn.get(line.id);
    if (drawn?.shown === shown) return;
    const options = {
      price: line.price,
      color: priceLineColor(line),
      lineWidth: 1 as const,
      lineStyle: priceLineStyle(line),
      axisLabelVisible: true,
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

const BE = "crypto-be-";
const ENTRY = "crypto-entry-";
