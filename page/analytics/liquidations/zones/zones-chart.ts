import { clamp } from "../../../state/numbers";
import { SharpCanvas } from "../../canvas/sharp-canvas";
import { wheelZoom } from "../../canvas/wheel-zoom";
import type { PaletteName } from "../../heatmap/draw/palettes";
import { paintZones, type ZonesLayout, zonesLayout } from "./paint-zones";
import type { LiquidationZonesData } from "./zones-data";
import type { ZonesWords } from "./zones-texts";
import { type ChosenView, moveTime, WHOLE_VIEW, type ZonesView, zonesView, zoomPrice, zoomTime } from "./zones-view";

export interface ShownZones {
  data: LiquidationZonesData;
  palette: PaletteName;
  words: ZonesWords;
}

/** The estimated liquidations at a point of the chart: for one past hour ("cell"), or for now ("active"). */
export type ZonesReading =
  | { kind: "cell"; t: number; low: number; high: number; usd: number }
  | { kind: "active"; low: number; high: number; longUsd: number; shortUsd: number };

const WHEEL_STEP = 1.15;
export const BUTTON_STEP = 1.3;
const DOUBLE_TAP_MS = 320;

interface Point {
  x: number;
  y: number;
}

/**
 * Draws the server's estimate of the prices at which positions in a coin will be liquidated. The user can zoom and move
 * the chart.
 */
export class ZonesChart {
  private readonly _canvas = new SharpCanvas((context, width, height) => this._paint(context, width, height));
  private _shown: ShownZones | null = null;
  private _chosen: ChosenView = WHOLE_VIEW;
  private _size = { width: 0, height: 0 };

  show(shown: ShownZones): void {
    this._shown = shown;
    this._canvas.redraw();
  }

  setInSight(isInSight: boolean): void {
    this._canvas.setInSight(isInSight);
  }

  attach(canvas: HTMLCanvasElement): () => void {
    const detach = this._canvas.attach(canvas);
    const gestures = this._attachGestures(canvas);
    return () => {
      detach();
      gestures.abort();
    };
  }

  /** Shows all candles again. Call when the user chooses other data, because the present zoom doesn't fit them. */
  reset(): void {
    this._choose(WHOLE_VIEW);
  }

  /** Zooms the price range around the price `at`. Default for `at`: the middle. A factor below 1 zooms in. */
  zoomPrice(factor: number, at?: number): void {
    const { _shown: shown, _view: view } = this;
    if (!shown || !view) return;
    const price = zoomPrice(view, at ?? (view.lo + view.hi) / 2, factor, shown.data.stufe);
    if (price) this._choose({ ...this._chosen, price });
  }

  readingAt(x: number, y: number): ZonesReading | null {
    const { _shown: shown, _view: view } = this;
    if (!shown || !view) return null;
    const { kerzen, zellen, aktiv, stufe } = shown.data;
    const { left, top, width, height } = this._layout;
    if (x < left || y < top || y > top + height) return null;
    const price = priceAt(view, (y - top) / height);
    const isHere = ({ p }: { p: number }) => price >= p && price < p + stufe;
    if (x > left + width) {
      const zone = aktiv.find(isHere);
      return zone ? { kind: "active", low: zone.p, high: zone.p + stufe, ...zone } : null;
    }
    const t = kerzen[Math.floor(view.from + ((x - left) / width) * (view.to - view.from))]?.t;
    const cell = zellen.find((cell) => cell.t === t && isHere(cell));
    return cell ? { kind: "cell", low: cell.p, high: cell.p + stufe, t: cell.t, usd: cell.usd } : null;
  }

  private _choose(chosen: ChosenView): void {
    this._chosen = chosen;
    this._canvas.redraw();
  }

  private get _layout(): ZonesLayout {
    const { _shown: shown, _view: view, _size: size } = this;
    return zonesLayout(size.width, size.height, shown && view ? shown.words.price(view.hi) : "");
  }

  private get _view(): ZonesView | null {
    return this._shown && this._shown.data.kerzen.length > 1 ? zonesView(this._shown.data, this._chosen) : null;
  }

  private _paint(context: CanvasRenderingContext2D, width: number, height: number): void {
    this._size = { width, height };
    const { _shown: shown, _view: view } = this;
    if (shown && view) paintZones(context, width, height, { ...shown, view });
  }

  private _zoomTime(at: number, factor: number): void {
    const { _shown: shown, _view: view } = this;
    if (shown && view) this._choose({ ...this._chosen, time: zoomTime(view, shown.data.kerzen.length, at, factor) });
  }

  private _attachGestures(canvas: HTMLCanvasElement): AbortController {
    const attached = new AbortController();
    const { signal } = attached;
    const places = () => this._layout;
    const shareX = (x: number) => clamp((x - places().left) / places().width, 0, 1);
    const shareY = (y: number) => (y - places().top) / places().height;

    const turn = (event: WheelEvent) => {
      event.preventDefault();
      const { _view: view } = this;
      const factor = wheelZoom(event, WHEEL_STEP);
      if (!view || factor === 1) return;
      const isOverTimes = event.offsetY > places().top + places().height;
      if (event.shiftKey || isOverTimes) this._zoomTime(shareX(event.offsetX), factor);
      else this.zoomPrice(factor, priceAt(view, shareY(event.offsetY)));
    };

    const pointers = new Map<number, Point>();
    let pressedAt = Number.NEGATIVE_INFINITY;
    const press = ({ pointerId, offsetX: x, offsetY: y, timeStamp, button }: PointerEvent) => {
      if (button !== 0) return;
      canvas.setPointerCapture(pointerId);
      pointers.set(pointerId, { x, y });
      if (pointers.size > 1) return;
      const isSecond = timeStamp - pressedAt <= DOUBLE_TAP_MS;
      pressedAt = isSecond ? Number.NEGATIVE_INFINITY : timeStamp;
      if (isSecond) this.reset();
    };
    const move = ({ pointerId, offsetX: x, offsetY: y }: PointerEvent) => {
      const before = pointers.get(pointerId);
      if (!before) return;
      const other = [...pointers].find(([id]) => id !== pointerId)?.[1];
      if (other) this._pinch(before, { x, y }, other, shareX, shareY);
      else this._drag(x - before.x, y - before.y);
      pointers.set(pointerId, { x, y });
    };
    const release = ({ pointerId }: PointerEvent) => void pointers.delete(pointerId);
    canvas.addEventListener("wheel", turn, { passive: false, signal });
    canvas.addEventListener("pointerdown", press, { signal });
    canvas.addEventListener("pointermove", move, { signal });
    canvas.addEventListener("pointerup", release, { signal });
    canvas.addEventListener("pointercancel", release, { signal });
    return attached;
  }

  private _drag(byX: number, byY: number): void {
    const { _shown: shown, _view: view } = this;
    if (!shown || !view || (byX === 0 && byY === 0)) return;
    const { width, height } = this._layout;
    const up = (byY / height) * (view.hi - view.lo);
    const candles = (-byX / width) * (view.to - view.from);
    this._choose({
      time: moveTime(view, shown.data.kerzen.length, candles),
      price: { lo: view.lo + up, hi: view.hi + up },
    });
  }

  /** Zooms the time or the prices, depending on the direction in which the fingers are further apart. */
  private _pinch(
    before: Point,
    now: Point,
    other: Point,
    shareX: (x: number) => number,
    shareY: (y: number) => number,
  ): void {
    const { _view: view } = this;
    const [wide, high] = [Math.abs(now.x - other.x), Math.abs(now.y - other.y)];
    if (!view || Math.max(wide, high) < 1) return;
    if (wide > high) this._zoomTime(shareX((now.x + other.x) / 2), Math.abs(before.x - other.x) / wide);
    else this.zoomPrice(Math.abs(before.y - other.y) / high, priceAt(view, shareY((now.y + other.y) / 2)));
  }
}

const priceAt = ({ lo, hi }: ZonesView, shareFromTop: number) => hi - shareFromTop * (hi - lo);
