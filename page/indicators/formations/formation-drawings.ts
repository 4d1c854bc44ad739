import { type CreatePriceLineOptions, type IPriceLine, LineStyle } from "lightweight-charts";
import type { Drawing } from "../../chart/drawings/drawing";
import { DrawingPrimitive } from "../../chart/drawings/drawing-primitive";
import type { ChartContext } from "../../chart/drawings/place-drawing";
import { drawingRendererFor } from "../../chart/drawings/renderers";
import { quietly } from "../../chart/kit";
import { type FormationLabel, FormationLabels } from "./formation-labels";
import type { Point } from "./formation-types";

/** A line or a text of a pattern, with its points moved onto the chart's time scale. */
export interface ShownLine {
  id: string;
  punkte: Point[];
  color: string;
  isSolid: boolean;
  isInvalid: boolean;
  text?: string | undefined;
}

export interface ShownTarget {
  id: string;
  price: number;
  color: string;
  textColor: string;
  isSolid: boolean;
  title: string;
}

/** Draws the patterns of one chart. Each call of `show` changes only the lines that are different from before. */
export class FormationDrawings {
  private readonly _lines = new Map<string, { primitive: DrawingPrimitive; shown: string }>();
  private readonly _targets = new Map<string, { line: IPriceLine; shown: string }>();
  private readonly _labels: FormationLabels;

  constructor(private readonly _context: ChartContext) {
    this._labels = new FormationLabels(_context);
  }

  show(shown: readonly ShownLine[], targets: readonly ShownTarget[]): void {
    const lines = shown.filter(({ text }) => text === undefined);
    this._labels.show(shown.flatMap(labelOf), targets);
    for (const line of lines) this._showLine(line);
    for (const target of targets) this._showTarget(target);
    const [lineIds, targetIds] = [lines, targets].map((shown) => new Set(shown.map(({ id }) => id)));
    for (const id of [...this._lines.keys()]) if (!lineIds?.has(id)) this._dropLine(id);
    for (const id of [...this._targets.keys()]) if (!targetIds?.has(id)) this._dropTarget(id);
  }

  private _showLine(line: ShownLine): void {
    const shown = JSON.stringify(line);
    const drawn = this._lines.get(line.id);
    if (drawn?.shown === shown) return;
    if (drawn) {
      drawn.shown = shown;
      drawn.primitive.setDrawing(drawingOf(line));
      return;
    }
    quietly(() => {
      const primitive = new DrawingPrimitive(this._context, drawingOf(line), drawingRendererFor("trendline").draw);
      this._context.series.attachPrimitive(primitive);
      this._lines.set(line.id, { primitive, shown });
    });
  }

  private _dropLine(id: string): void {
    const drawn = this._lines.get(id);
    this._lines.delete(id);
    if (drawn) quietly(() => this._context.series.detachPrimitive(drawn.primitive));
  }

  private _showTarget({ id, price, color, isSolid }: ShownTarget): void {
    const options: CreatePriceLineOptions = {
      price,
      color,
      lineWidth: 1,
      lineStyle: isSolid ? LineStyle.Solid : LineStyle.Dotted,
    };
    const shown = JSON.stringify(options);
    const drawn = this._targets.get(id);
    if (drawn?.shown === shown) return;
    quietly(() => {
      drawn?.line.applyOptions(options);
      this._targets.set(id, { line: drawn?.line ?? this._context.series.createPriceLine(options), shown });
    });
  }

  private _dropTarget(id: string): void {
    const drawn = this._targets.get(id);
    this._targets.delete(id);
    if (drawn) quietly(() => this._context.series.removePriceLine(drawn.line));
  }
}

function labelOf({ id, text, color, punkte }: ShownLine): FormationLabel[] {
  const [point] = punkte;
  return text === undefined || !point ? [] : [{ id, text, point, color }];
}

/** The drawing has an invented `panelId`, so that it is never treated as one of the user's own drawings. */
const drawingOf = ({ id, punkte, color, isSolid, isInvalid }: ShownLine): Drawing => ({
  id,
  type: "trendline",
  panelId: "__formationen__",
  symbol: "",
  points: punkte,
  color,
  createdAt: 0,
  locked: true,
  lineStyle: isSolid ? "solid" : "dashed",
  width: 1,
  opacity: isInvalid ? 0.6 : 0.85,
});
