import { wheelZoom } from "../../canvas/wheel-zoom";
import {
  HEATMAP_ZOOM_STEP,
  type HeatmapView,
  panHeatmapTime,
  resetHeatmapView,
  scaleHeatmapTime,
  zoomHeatmapTime,
} from "./heatmap-view";
import {
  type PriceRange,
  type PriceSpanLimits,
  panHeatmapPrice,
  scaleHeatmapPrice,
  zoomHeatmapPrice,
} from "./price-range";

/** The width of the strip at the right edge of the heatmap. In this strip, wheel and drag change the price range. */
const HEATMAP_PRICE_AXIS_PX = 48;
/** How far the pointer may move during a click, in px. */
const HEATMAP_CLICK_SLOP_PX = 5;

/** The size of the whole canvas, and of the heatmap in its upper left corner, in CSS pixels. */
export interface HeatmapGeometry {
  width: number;
  height: number;
  heatW: number;
  heatH: number;
}

type Region = "outside" | "timeAxis" | "priceAxis" | "surface";
export type ViewChange = "zoomPrice" | "zoomTime" | "panTime" | "panPrice" | "scalePrice" | "scaleTime" | "reset";

export interface HeatmapViewControls {
  getGeometry(): HeatmapGeometry | null;
  getView(): HeatmapView;
  setView(view: HeatmapView, change: ViewChange): void;
  /** The price range that was drawn last. Used while the view has no price range of its own. */
  getAutoPriceRange(): PriceRange | null;
  now(): number;
  priceLimits?: PriceSpanLimits;
}

/** Handles wheel, drag and double-click on a heatmap. Returns a function that ends this. */
export function attachHeatmapViewControls(element: HTMLElement, controls: HeatmapViewControls): () => void {
  const { getView, setView, getAutoPriceRange, now, priceLimits } = controls;
  const ending = new AbortController();
  /** How far the pointer moved during each of the last two presses, in px. */
  let travels: number[] = [];
  let drag: { region: Region; x: number; y: number; travel: number; ending: AbortController } | undefined;

  const geometry = () => {
    const found = controls.getGeometry();
    return found && found.heatW > 0 && found.heatH > 0 ? found : null;
  };
  const pointOf = ({ clientX, clientY }: MouseEvent): [x: number, y: number] => {
    const { left, top } = element.getBoundingClientRect();
    return [clientX - left, clientY - top];
  };

  const wheel = (event: WheelEvent) => {
    event.preventDefault();
    const place = geometry();
    const [x, y] = pointOf(event);
    const region = place && heatmapRegionAt(x, y, place);
    const factor = wheelZoom(event, HEATMAP_ZOOM_STEP);
    if (!place || region === "outside" || factor === 1) return;
    if (event.ctrlKey || region === "priceAxis")
      setView(zoomHeatmapPrice(getView(), getAutoPriceRange(), y / place.heatH, factor, priceLimits), "zoomPrice");
    else setView(zoomHeatmapTime(getView(), now(), x / place.heatW, factor), "zoomTime");
  };

  const press = (event: PointerEvent) => {
    const place = geometry();
    if (event.button !== 0 || !place || drag) return;
    const [x, y] = pointOf(event);
    const region = heatmapRegionAt(x, y, place);
    if (region === "outside") return;
    drag = { region, x, y, travel: 0, ending: new AbortController() };
    const { signal } = drag.ending;
    window.addEventListener("pointermove", move, { signal });
    window.addEventListener("pointerup", release, { signal });
    window.addEventListener("pointercancel", release, { signal });
    try {
      element.setPointerCapture(event.pointerId);
    } catch {
      // The capture fails if the pointer has already been released. The listeners on `window` work without a capture.
    }
  };

  const move = (event: PointerEvent) => {
    const place = geometry();
    if (!drag || !place) return;
    const [x, y] = pointOf(event);
    const [dx, dy] = [x - drag.x, y - drag.y];
    Object.assign(drag, { x, y, travel: drag.travel + Math.abs(dx) + Math.abs(dy) });
    if (drag.region === "surface") {
      if (dx !== 0) setView(panHeatmapTime(getView(), now(), (-dx / place.heatW) * getView().spanMs), "panTime");
      if (dy !== 0) setView(panHeatmapPrice(getView(), getAutoPriceRange(), dy / place.heatH), "panPrice");
    } else if (drag.region === "priceAxis" && dy !== 0) {
      const factor = dragScaleFactor(dy, place.heatH);
      setView(scaleHeatmapPrice(getView(), getAutoPriceRange(), factor, priceLimits), "scalePrice");
    } else if (drag.region === "timeAxis" && dx !== 0)
      setView(scaleHeatmapTime(getView(), now(), dragScaleFactor(-dx, place.heatW)), "scaleTime");
  };

  const release = () => {
    if (!drag) return;
    travels = [...travels, drag.travel].slice(-2);
    drag.ending.abort();
    drag = undefined;
  };

  const reset = (event: MouseEvent) => {
    event.preventDefault();
    if (isHeatmapClickGesture(travels)) setView(resetHeatmapView(getView()), "reset");
  };

  const { signal } = ending;
  element.addEventListener("wheel", wheel, { passive: false, signal });
  element.addEventListener("pointerdown", press, { signal });
  element.addEventListener("dblclick", reset, { signal });
  return () => {
    ending.abort();
    drag?.ending.abort();
  };
}

export function heatmapRegionAt(x: number, y: number, { width, height, heatW, heatH }: HeatmapGeometry): Region {
  if (x < 0 || y < 0 || x > width || y > height) return "outside";
  if (y >= heatH) return "timeAxis";
  return x >= heatW - HEATMAP_PRICE_AXIS_PX ? "priceAxis" : "surface";
}

/** Returns the zoom factor for a drag along an axis. A drag over half the axis zooms by the factor e. */
const dragScaleFactor = (deltaPx: number, sizePx: number): number =>
  deltaPx === 0 || !Number.isFinite(deltaPx) ? 1 : Math.exp(deltaPx / Math.max(24, sizePx / 2));

const isHeatmapClickGesture = (travels: readonly number[], slop = HEATMAP_CLICK_SLOP_PX): boolean =>
  travels.every((travel) => travel <= slop);
