import { type CandlestickData, type ISeriesApi, type LineData, MismatchDirection } from "lightweight-charts";

type Series = ISeriesApi<"Candlestick"> | ISeriesApi<"Line"> | ISeriesApi<"Area">;
type Point = Partial<CandlestickData & LineData>;

/**
 * Shows the newest value of a series on the price axis. The chart library's own label shows the value of the last
 * visible bar, which a user who looks at older bars could take for the current price.
 */
export class NewestValueLabel {
  private readonly _line;
  private _shown = "";
  private _up = "";
  private _down = "";

  constructor(private readonly _series: Series) {
    _series.applyOptions({ lastValueVisible: false });
    this._line = _series.createPriceLine({ price: 0, lineVisible: false, axisLabelVisible: false });
  }

  paint(up: string, down = up): void {
    this._up = up;
    this._down = down;
    this.move();
  }

  /** Updates the label. Call this after each change of the series. */
  move(): void {
    const { price, rises } = this._newest();
    const color = rises ? this._up : this._down;
    const shown = `${price}:${color}`;
    if (shown === this._shown) return;
    this._shown = shown;
    this._line.applyOptions({ price: price ?? 0, color, axisLabelVisible: price !== null });
  }

  private _newest(): { price: number | null; rises: boolean } {
    const last: Point | null = this._series.dataByIndex(Number.MAX_SAFE_INTEGER, MismatchDirection.NearestLeft);
    const price = last?.close ?? last?.value ?? null;
    return { price, rises: price === null || price >= (last?.open ?? price) };
  }
}
