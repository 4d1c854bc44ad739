import { renderHook } from "@testing-library/react";
import type { AutoscaleInfoProvider, PriceLineOptions } from "lightweight-charts";
import { expect, test, vi } from "vitest";
import type { Box } from "../../ui/box";
import type { ChartHandles } from "../contract";
import type { CandleSeries } from "../kit";
import type { PriceLine } from "../price-line";
import { type Ground, TextRoom } from "../texts/text-room";
import { LevelsInView, useLevelsInView } from "./levels-in-view";
import { labelLevelsInView, NativeLines } from "./native-lines";
import { layoutPriceLinePills } from "./pill-layout";
import { PILL_RANKS, PillPlacer } from "./pill-placer";
import { type PriceLineFigures, priceLinePillText, priceLineShortLabel } from "./texts";

const pill = (y: number | null, height = 18) => ({ y, height });

test.each([
  ["of two pills at the same price, the first one stays there", [pill(50), pill(50)], [50, 70]],
  ["a lower pill moves below both", [pill(60), pill(50), pill(50)], [90, 50, 70]],
  ["pills that are far apart don't move", [pill(150), pill(10)], [150, 10]],
  ["a pill at the upper edge is completely visible", [pill(2), pill(12)], [9, 29]],
  ["pills outside are hidden", [pill(-1), pill(201), pill(null), pill(Number.NaN)], [null, null, null, null]],
  ["at the lower edge, the upper pill makes room", [pill(180), pill(190)], [171, 191]],
])("the places of pills: %s", (_, pills, places) => expect(layoutPriceLinePills(pills, 200)).toEqual(places));

test.each([
  ["without covering the buttons", [pill(10), pill(190)], [59, 141]],
  [
    "over the buttons if there isn't enough room beside them",
    Array.from({ length: 6 }, () => pill(190)),
    [91, 111, 131, 151, 171, 191],
  ],
  [
    "without the least important pill if the whole pane is too low",
    [{ ...pill(5), weight: 0 }, ...Array.from({ length: 10 }, () => ({ ...pill(5), weight: 1 }))],
    [null, ...Array.from({ length: 10 }, (_, at) => 9 + 20 * at)],
  ],
])("pills are placed %s", (_, pills, places) =>
  expect(layoutPriceLinePills(pills, 200, { top: 50, bottom: 150 })).toEqual(places),
);

type Level = [id: string, kind: PriceLine["kind"], source: PriceLine["source"], y: number];

/** Returns the y coordinates of the pills of these levels on a chart with this height, and all texts on the chart. */
function placesOf(levels: readonly Level[], height: number, under: Partial<Ground> = {}) {
  const free = { width: 600, height, controls: [], hasCandle: () => false, hasNewestCandle: () => false };
  const room = new TextRoom({ ...free, ...under });
  const placer = new PillPlacer(() => {});
  const pills = levels.map(([id]) => {
    const element = document.createElement("div");
    Object.defineProperty(element, "offsetHeight", { value: 20 });
    placer.add(id, element);
    return [id, element] as const;
  });
  const lines = levels.map(([id, kind, source, price]) => line({ id, kind, source, price }));
  for (const rank of PILL_RANKS) {
    room.rank = rank;
    placer.place(rank, room, { lines, yOf: (price) => price, dragged: { id: null, y: null } });
  }
  const shown = pills.filter(([, { style }]) => style.visibility === "visible");
  const places: Record<string, number> = Object.fromEntries(
    shown.map(([id, { style }]) => [id, Number.parseInt(style.transform.slice(11), 10)]),
  );
  return { places, texts: room.texts.map(({ text }) => text) };
}

test("a new size of a pill redraws the chart only if the chart wasn't drawn since then anyway", () => {
  let resized = () => {};
  class Observer {
    constructor(callback: () => void) {
      resized = callback;
    }
    observe() {}
  }
  vi.stubGlobal("ResizeObserver", Observer);
  const changed = vi.fn();
  const placer = new PillPlacer(changed);
  vi.unstubAllGlobals();
  const element = document.createElement("div");
  const grow = (value: number) => Object.defineProperty(element, "offsetHeight", { value, configurable: true });
  placer.add("x", element);
  grow(20);
  const ground = { width: 600, height: 400, controls: [], hasCandle: () => false, hasNewestCandle: () => false };
  placer.place("own", new TextRoom(ground), { lines: [], yOf: () => null, dragged: { id: null, y: null } });
  resized();
  expect(changed).not.toHaveBeenCalled();
  grow(30);
  resized();
  expect(changed).toHaveBeenCalledOnce();
});

test("on a low chart, the AI's pills are left out, and the user's own pills don't cover buttons", () => {
  const levels: Level[] = [
    ["ki", "sl", "ki", 60],
    ["be", "be", "info", 60],
    ["target", "tp", "position", 20],
    ["entry", "entry", "position", 60],
    ["stop", "sl", "position", 80],
  ];
  const button = { left: 0, right: 80, top: 0, bottom: 30 };
  expect(placesOf(levels, 110, { controls: [button] })).toEqual({
    places: { target: 40, entry: 62, stop: 84 },
    texts: [],
  });
});

test("if the order ticket has the same stop as a position, the position's pill is nearer to the line", () => {
  const stopsAt = (y: number): Level[] => [
    ["ticket", "sl", "draft", y],
    ["position", "sl", "position", y],
  ];
  expect(placesOf(stopsAt(100), 400).places).toEqual({ position: 100, ticket: 122 });
  expect(placesOf(stopsAt(390), 400).places).toEqual({ position: 390, ticket: 368 });
});

test("if a tall list covers the place of a position's pill, the pill is at its line, beside the list", () => {
  const list = { left: 8, right: 290, top: 150, bottom: 400 };
  const levels: Level[] = [
    ["entry", "entry", "position", 300],
    ["stop", "sl", "position", 170],
  ];
  expect(placesOf(levels, 400, { controls: [list] }).places).toEqual({ entry: 300, stop: 140 });
  // A narrow chart has no room beside the list, so the pills are above it.
  expect(placesOf(levels, 400, { controls: [list], width: 300 }).places).toEqual({ entry: 140, stop: 118 });
});

test("the AI's pill doesn't cover the newest candles, and stays near its line", () => {
  const hasNewestCandle = ({ top, bottom }: Box) => top < 120 && bottom > 95;
  expect(placesOf([["ki", "entry", "ki", 100]], 400, { hasNewestCandle }).places).toEqual({ ki: 80 });
  expect(placesOf([["ki", "entry", "ki", 100]], 400, { hasNewestCandle: () => true }).places).toEqual({});
  // The pill doesn't move to the line of another pill either.
  const both: Level[] = [
    ["ki", "entry", "ki", 100],
    ["target", "tp", "ki", 135],
  ];
  const isOverBoth = ({ top, bottom }: Box) => top < 120 && bottom > 20;
  expect(placesOf(both, 400, { hasNewestCandle: isOverBoth }).places).toEqual({ target: 135 });
});

test("the chart says how many pills have no room, not counting those outside of the pane", () => {
  const levels = Array.from({ length: 30 }, (_, at): Level => [`position ${at}`, "entry", "position", 20 + at]);
  const { places, texts } = placesOf([...levels, ["far", "entry", "position", 900]], 220);
  expect([Object.keys(places).length, texts]).toEqual([10, ["+20"]]);
});

test.each([800, 400, 250, 120])("pills are in the order of their prices on a chart that is %i px high", (height) => {
  const levels: Level[] = [
    ["alert above", "alert", "alert", 0.3],
    ["target", "tp", "position", 0.34],
    ["plan's target", "tp", "ki", 0.35],
    ["sell limit", "entry", "plan", 0.4],
    ["entry", "entry", "position", 0.45],
    ["plan", "entry", "ki", 0.46],
    ["alert near", "alert", "alert", 0.47],
    ["stop", "sl", "position", 0.5],
    ["plan's stop", "sl", "ki", 0.51],
    ["buy limit", "entry", "plan", 0.52],
    ["alert below", "alert", "alert", 0.55],
  ];
  const shown = Object.entries(
    placesOf(
      levels.map(([id, kind, source, part]) => [id, kind, source, part * height]),
      height,
    ).places,
  );
  expect(shown.map(([, y]) => y)).toEqual(shown.map(([, y]) => y).sort((a, b) => a - b));
  expect(shown.map(([id]) => id)).toEqual(expect.arrayContaining(["target", "entry", "stop"]));
});

const figures: PriceLineFigures = { digits: 2, pipSize: 0.01, refPrice: 2000 };
const line = (fields: Partial<PriceLine>): PriceLine => ({
  id: "x",
  price: 1995,
  kind: "sl",
  source: "draft",
  draggable: true,
  ...fields,
});

test.each<[Partial<PriceLine>, string, string]>([
  [{ moveMoney: 50 }, "SL", "SL 1995.00 · 500p · −250"],
  [{ kind: "tp", price: 2000.1, moveMoney: 50 }, "TP", "TP 2000.10 · 10p · +5"],
  [{ source: "risk", label: "Long-SL" }, "Long-SL", "Long-SL 1995.00 · 500p"],
  [{ price: 1999.996 }, "SL", "SL 2000.00"],
  [{ kind: "alert", source: "alert", label: "Alert ▼" }, "Alert ▼", "Alert ▼ 1995.00"],
  [{ kind: "entry", source: "position", label: "Long 1", exactLabel: true, schildOrt: "links" }, "", "Long 1"],
  [{ kind: "entry", source: "position", label: "Long 1", exactLabel: true, schildOrt: "beide" }, "Long 1", "Long 1"],
  [{ kind: "liq", source: "info", label: "LIQ 1995 · 3%" }, "LIQ", "LIQ 1995 · 3%"],
  [{ kind: "sl", source: "ki", label: "KI SL", exactLabel: true }, "", "KI SL"],
])("the name on the axis and the text of the pill for %j", (fields, short, text) => {
  expect(priceLineShortLabel(line(fields))).toBe(short);
  expect(priceLinePillText(line(fields), figures)).toBe(text);
});

test("the price axis includes near levels, and doesn't jump when a level is at the limit", () => {
  const view = new LevelsInView();
  const widen = (minValue: number, maxValue: number, ...prices: number[]) => {
    const levels = prices.map((price) => ({ price, reach: 1 }));
    const range = view.widen({ minValue, maxValue }, levels);
    return [range.minValue, range.maxValue];
  };
  expect(widen(100, 110, 105, 115, 80)).toEqual([100, 115]);
  expect(widen(100, 110, 90)).toEqual([90, 110]);
  expect(widen(101, 111, 90)).toEqual([90, 111]);
  expect(widen(103, 113, 90)).toEqual([103, 113]);
  expect(widen(101, 111, 90)).toEqual([101, 111]);
});

test("the price axis stands still while a level outside of the candles moves back a little, and never jumps", () => {
  const view = new LevelsInView();
  const widen = (...prices: number[]) => {
    const levels = prices.map((price) => ({ price, reach: 1 }));
    const range = view.widen({ minValue: 100, maxValue: 110 }, levels);
    return [range.minValue, range.maxValue];
  };
  expect(widen(95, 115)).toEqual([95, 115]);
  expect(widen(95.6, 114.4)).toEqual([95, 115]);
  expect(widen(94.9, 115.1)).toEqual([94.9, 115.1]);
  expect(widen(96.5, 113.5)).toEqual([95.5, 114.5]);
  expect(widen(99.5, 110.5)).toEqual([99, 111]);
  expect(widen()).toEqual([100, 110]);
});

test("the highest candles stay below the buttons at the top of the chart", () => {
  const container = document.createElement("div");
  const area = document.createElement("div");
  area.append(container);
  area.style.setProperty("--top-buttons", "40px");
  const applyOptions = vi.fn<(options: { autoscaleInfoProvider: AutoscaleInfoProvider }) => void>();
  const chart = { seriesRef: { current: { applyOptions } }, containerRef: { current: container }, chartVersion: 1 };
  renderHook(() => useLevelsInView(chart as unknown as ChartHandles, [], false));
  const info = { priceRange: { minValue: 1, maxValue: 2 }, margins: { above: 5, below: 6 } };
  const fitted = () => applyOptions.mock.lastCall?.[0].autoscaleInfoProvider(() => info)?.margins;
  expect(fitted()).toEqual({ above: 45, below: 6 });
  area.style.removeProperty("--top-buttons");
  expect(fitted()).toEqual(info.margins);
});

/** Returns a series with these price lines. Each price is also its y coordinate. */
const seriesWith = (lines: Pick<PriceLineOptions, "price">[]) =>
  ({
    getPane: () => ({ getHeight: () => 100 }),
    priceToCoordinate: (price: number) => price,
    priceLines: () =>
      lines.map((line) => ({
        options: () => line,
        applyOptions: (options: Partial<PriceLineOptions>) => Object.assign(line, options),
      })),
  }) as unknown as CandleSeries;

test("a level out of view has no label on the axis, because the label would be at a wrong price", () => {
  // The last entry is the label of the newest price, which has no line.
  const lines = [-1, 0, 50, 101, 300].map((price) => ({ price, lineVisible: price !== 300, axisLabelVisible: true }));
  const series = seriesWith(lines);
  const labelled = () => lines.filter(({ axisLabelVisible }) => axisLabelVisible).map(({ price }) => price);
  labelLevelsInView(series);
  expect(labelled()).toEqual([0, 50, 300]);

  for (const line of lines) line.price -= 10;
  labelLevelsInView(series);
  expect(labelled()).toEqual([40, 91, 290]);
});

test("the AI trader's lines don't hide the price of the user's own position on the axis", () => {
  const lines: Record<string, { price: number; axisLabelVisible?: boolean }> = {};
  const createPriceLine = (options: PriceLineOptions) => {
    lines[options.price] = Object.assign(options, { lineVisible: true, axisLabelVisible: true });
    return { options: () => options, applyOptions: () => {} };
  };
  const ai = { id: "ai-sl", price: 50, kind: "sl", source: "ki", draggable: false } as const;
  const own = { id: "entry", price: 60, kind: "entry", source: "position", draggable: false } as const;
  new NativeLines({ createPriceLine } as unknown as CandleSeries).sync([ai, own], "#000000");
  labelLevelsInView(seriesWith(Object.values(lines)));
  expect([lines[50]?.axisLabelVisible, lines[60]?.axisLabelVisible]).toEqual([false, true]);
});
