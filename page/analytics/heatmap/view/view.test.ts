import { expect, it, vi } from "vitest";
import { attachHeatmapViewControls, heatmapRegionAt } from "./gestures";
import {
  createHeatmapView,
  DAY_MS,
  type HeatmapView,
  heatmapTimeWindow,
  panHeatmapTime,
  resetHeatmapView,
  zoomHeatmapTime,
} from "./heatmap-view";
import { panHeatmapPrice, scaleHeatmapPrice, zoomHeatmapPrice } from "./price-range";

const NOW = 1_000 * DAY_MS;
const view = createHeatmapView(3_600_000, NOW);

it("the time span stays within its limits, and a zoom keeps the time under the pointer at its position", () => {
  expect([0, 60_000, 100 * DAY_MS].map((span) => createHeatmapView(span, NOW).spanMs)).toEqual([
    120_000,
    120_000,
    90 * DAY_MS,
  ]);
  expect(zoomHeatmapTime(view, NOW, 1, 0.8).followTime).toBe(true);
  const zoomed = zoomHeatmapTime(view, NOW, 0.25, 0.5);
  const { t0, t1 } = heatmapTimeWindow(zoomed, NOW);
  expect([zoomed.followTime, t0 + 0.25 * (t1 - t0)]).toEqual([false, NOW - 0.75 * 3_600_000]);
});

it("the view moves no further back than the history, and follows the present once the present is visible", () => {
  const past = panHeatmapTime(view, NOW, -100 * DAY_MS);
  expect(past).toMatchObject({ followTime: false, rightTs: NOW - 90 * DAY_MS });
  expect(panHeatmapTime(past, NOW, 200 * DAY_MS)).toMatchObject({ followTime: true, rightTs: NOW });
  // Callers compare views by identity, so an unchanged view must be the same object.
  expect([panHeatmapTime(view, NOW, 0), resetHeatmapView(view)]).toEqual([view, view]);
});

it("the view never contains prices below 0", () => {
  const range = { low: 10, high: 110 };
  const of = ({ priceLow, priceHigh, autoPrice }: HeatmapView) => [priceLow, priceHigh, autoPrice];
  expect(of(zoomHeatmapPrice(view, range, 0.25, 1.25))).toEqual([0, 116.25, false]);
  expect(of(panHeatmapPrice(view, range, -0.5))).toEqual([0, 100, false]);
  expect(of(scaleHeatmapPrice(view, range, 100))).toEqual([0, 120, false]);
  expect(zoomHeatmapPrice(view, null, 0.5, 2)).toBe(view);
});

it("a point is recognised as on an axis, on the heatmap or outside", () => {
  const place = { width: 600, height: 400, heatW: 540, heatH: 370 };
  const regions = [
    [500, 100],
    [100, 380],
    [600, 390],
    [-1, 10],
    [100, 100],
  ].map(([x = 0, y = 0]) => heatmapRegionAt(x, y, place));
  expect(regions).toEqual(["priceAxis", "timeAxis", "timeAxis", "outside", "surface"]);
});

it("the wheel zooms the view, a drag moves the view, and a double click resets the view", () => {
  const element = document.createElement("canvas");
  let now = view;
  const setView = vi.fn((next: HeatmapView) => {
    now = next;
  });
  const detach = attachHeatmapViewControls(element, {
    getGeometry: () => ({ width: 600, height: 400, heatW: 500, heatH: 380 }),
    getView: () => now,
    setView,
    getAutoPriceRange: () => ({ low: 100, high: 200 }),
    now: () => NOW,
  });
  const wheel = (clientX: number, more = {}) =>
    element.dispatchEvent(Object.assign(new Event("wheel"), { clientX, clientY: 190, deltaY: 100, ...more }));
  const press = (dx: number) => {
    element.dispatchEvent(new PointerEvent("pointerdown", { clientX: 100, clientY: 100 }));
    if (dx) window.dispatchEvent(new PointerEvent("pointermove", { clientX: 100 + dx, clientY: 100 }));
    window.dispatchEvent(new PointerEvent("pointerup", {}));
  };
  const doubleClick = () => element.dispatchEvent(new MouseEvent("dblclick"));
  const changes = () => setView.mock.calls.map((call: unknown[]) => call[1]);

  wheel(250);
  wheel(250, { ctrlKey: true });
  wheel(460);
  expect(changes()).toEqual(["zoomTime", "zoomPrice", "zoomPrice"]);
  expect(now.spanMs).toBe(1.25 * 3_600_000);
  // A trackpad sends a single swipe as many small turns of the wheel.
  for (let event = 0; event < 50; event++) wheel(250, { deltaY: -2 });
  expect(now.spanMs).toBeCloseTo(3_600_000, 0);
  wheel(250, { deltaY: 0, deltaX: 30 });
  expect(now.spanMs).toBeCloseTo(3_600_000, 0);
  // Windows can be set to scroll by a whole page with each notch.
  wheel(250, { deltaY: 1, deltaMode: WheelEvent.DOM_DELTA_PAGE });
  expect(now.spanMs).toBeCloseTo(1.25 * 3_600_000, 0);

  setView.mockClear();
  press(0);
  press(50);
  doubleClick();
  expect(changes()).toEqual(["panTime"]);
  press(0);
  press(3);
  doubleClick();
  expect(changes().at(-1)).toBe("reset");

  detach();
  setView.mockClear();
  wheel(250);
  press(50);
  expect(setView).not.toHaveBeenCalled();
});
