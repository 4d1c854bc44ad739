import { expect, test } from "vitest";
import { TextRoom } from "../../chart/texts/text-room";
import type { Candle } from "../../state/types";
import { findIndicatorDef, type IndicatorDefinition, type SlotOutput } from "../catalogue";
import { FollowedBars } from "./followed-bars";
import { describeIndicatorHit } from "./hover/hit-texts";
import { nearestTo } from "./hover/nearest";
import { crossingOf } from "./painting/fills";
import { axisLevels, readableLevels } from "./painting/levels";
import type { PaneView } from "./painting/pane-view";
import { lineRuns, writeRunLabels } from "./painting/run-labels";
import { paneShares } from "./pane-shares";
import { indicatorShortLabel } from "./short-label";
import type { DrawnSlot } from "./slot-look";
import { valueText } from "./value-text";

const definitionOf = (id: string) => findIndicatorDef(id) as IndicatorDefinition;
const outputOf = (...values: number[]): SlotOutput => ({ value: (at) => values[at] ?? Number.NaN });
const NO = Number.NaN;

test.each([
  ["sma", {}, "SMA 20"],
  ["sma", { period: 50, source: "hl2" }, "SMA · 50 · HL/2"],
  ["macd", {}, "MACD 12 26 9"],
  ["pivots", {}, "Pivot Points · Auto"],
  ["vwap", {}, "Volume Weighted Average Price"],
])("%s with %j is called %s", (id, params, name) => {
  expect(indicatorShortLabel(definitionOf(id), { params })).toBe(name);
});

test("the list of bars continues while only its end changes, and keeps bars that a full chart drops", () => {
  const bars = Array.from({ length: 20 }, (_, at): Candle => ({ time: at, open: 1, high: 1, low: 1, close: at }));
  const followed = new FollowedBars();
  const follow = (next: readonly Candle[]) => {
    const { list } = followed;
    followed.follow(next);
    expect(followed.list.slice(-next.length)).toEqual(next);
    return [followed.list === list, followed.list[0]?.time, followed.list.length];
  };
  const live = bars.slice(5, 10);
  expect(follow(live)).toEqual([false, 5, 5]);

  const moves = followed.countChanges();
  (live[4] as Candle).close = 7.5;
  expect(followed.countChanges()).toBe(moves + 1);
  expect(followed.countChanges()).toBe(moves + 1);

  expect(follow([...live, bars[10] as Candle].slice(1))).toEqual([true, 5, 6]);
  expect(follow(bars.slice(6, 12))).toEqual([true, 5, 7]);
  // The account's own bars replace the bars that were made from live prices.
  const before = followed.countChanges();
  expect(follow([...bars.slice(6, 10), { ...(bars[10] as Candle), volume: 9 }, bars[11] as Candle])).toEqual([
    true,
    5,
    7,
  ]);
  expect(followed.countChanges()).toBe(before + 1);
  expect(follow(bars.slice(6, 12).map((bar, at) => (at === 2 ? { ...bar, close: 0 } : bar)))).toEqual([false, 6, 6]);
  expect(follow(bars.slice(0, 12))).toEqual([false, 0, 12]);
});

test.each([
  ["few panes have the usual height", [null, null], [0.3, 0.3]],
  ["many panes share the height of the candles", [null, null, null, null, null], [0.2, 0.2, 0.2, 0.2, 0.2]],
  ["a pane that the user has resized keeps its height", [0.6, null, null], [0.6, 0.2, 0.2]],
  ["next to a very large pane, the others stay readable", [2, null], [2, 0.3]],
])("pane heights: %s", (_, chosen, shares) => expect(paneShares(chosen)).toEqual(shares));

test("a line is divided into runs at gaps and at new periods, also if it is shifted", () => {
  const output = { ...outputOf(1, 2, NO, 3, 4, 5), starts: (at: number) => at === 5 };
  expect(lineRuns(output, 6)).toEqual([
    { from: 0, to: 1 },
    { from: 3, to: 4 },
    { from: 5, to: 5 },
  ]);
  expect(lineRuns({ ...outputOf(1, 2), shift: 3 }, 2)).toEqual([{ from: 3, to: 4 }]);
});

test("the outer levels of a pane get their labels first, and no labels overlap", () => {
  const [one, other] = [{}, {}];
  const levels = (defId: string, of: object) => axisLevels(definitionOf(defId).thresholds, of);
  const written = (height: number) =>
    readableLevels([...levels("rsi", one), ...levels("stochastic", other)], (value) => height * (1 - value / 100), {
      height,
      textHeight: 14,
    }).map(({ value }) => value);
  expect(written(200)).toEqual([70, 30, 50, 80, 20]);
  expect(written(100)).toEqual([70, 30, 50]);
  expect(written(60)).toEqual([70, 30]);
  expect(written(20)).toEqual([70]);
});

test("a fill changes its colour exactly where its edges cross", () => {
  expect(crossingOf({ x: 0, top: 10, bottom: 30 }, { x: 8, top: 30, bottom: 10 })).toEqual({
    x: 4,
    top: 20,
    bottom: 20,
  });
});

test.each([
  [48.2149, 60, "48.21"],
  [0.000523, 0.0003, "0.00052"],
  [-1_234_000, 20_000, "−1.234M"],
  [-50_000, 200_000, "−50k"],
  [0, 200_000, "0"],
])("%d on an axis that spans %d becomes %s", (value, span, text) => expect(valueText(value, span)).toBe(text));

// The bars are 10 px apart. A value of 1 is 1 px high, counted from the bottom.
const view: PaneView = {
  first: 0,
  last: 9,
  spacing: 10,
  width: 100,
  height: 100,
  x: (at) => at * 10,
  y: (v) => 100 - v,
};
const drawn = (key: string, kind: DrawnSlot["kind"], ...values: number[]): DrawnSlot => {
  const slot = { key, label: key, defaultColor: "#fff", defaultWidth: 1 };
  return { slot, output: outputOf(...values), kind, colour: "#fff", width: 1 };
};

test("the label of the current period moves to the right if the newest candles cover its place", () => {
  const output = { ...outputOf(...Array(10).fill(50)), starts: (at: number) => at === 5 };
  const ground = { width: 200, height: 100, controls: [], hasCandle: () => false };
  const room = new TextRoom({ ...ground, hasNewestCandle: ({ left }) => left < 95 });
  room.rank = "indicators";
  const context = { measureText: () => ({ width: 40 }) } as unknown as CanvasRenderingContext2D;
  const labels = { slot: drawn("Tag", "line").slot, output, runs: lineRuns(output, 10), barCount: 10, colour: "#fff" };
  writeRunLabels(room, context, { ...view, width: 200 }, [labels], {}, String);
  expect(room.texts.map(({ text, box }) => [text, box.left])).toEqual([["Tag (50)", 96]]);
});

test("the pointer finds the line at the shortest distance, and columns only if no line is near", () => {
  const slots = [
    drawn("flat", "line", 50, 50, 50),
    drawn("steep", "line", 0, 100, 0),
    drawn("bars", "columns", 0, 90, 0),
  ];
  const at = (x: number, y: number) => {
    const near = nearestTo(x, y, view, slots, [{ value: 10, label: "10", color: "" }]);
    return near && ("slot" in near ? near.slot.slot.key : near.threshold.label);
  };
  expect(at(1, 46)).toBe("flat");
  // The steep line is 20 px above this point, but only 2 px away at its nearest place.
  expect(at(8, 40)).toBe("steep");
  expect(at(10, 80)).toBe("bars");
  expect(at(28, 88)).toBe("10");
  expect(at(20, 70)).toBeNull();
});

test.each([
  ["macd", 1, { linie: "Signal", indikator: "MACD 12 26 9", wert: "7" }],
  ["sma", 0, { linie: "SMA 20", indikator: null, wert: "7" }],
])("the tooltip texts for a line of %s", (id, at, hit) => {
  const definition = definitionOf(id);
  const slot = { ...drawn("", "line"), slot: definition.slots[at] as DrawnSlot["slot"] };
  expect(describeIndicatorHit(definition, { params: {} }, { distance: 0, slot, value: 7 }, String)).toEqual(hit);
});
