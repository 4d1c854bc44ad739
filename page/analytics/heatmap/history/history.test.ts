import { beforeEach, expect, it, vi } from "vitest";
import { createHeatmapView } from "../view/heatmap-view";
import {
  type BandFrame,
  extendFrameWithOuterLevels,
  flatLevels,
  heatmapHistoryRange,
  parseBandFrame,
  selectWindowFrames,
  sinceBreak,
} from "./band-frames";
import { HistoryKeeper } from "./history-keeper";
import { knownUpTo, loadHeatmapHistory } from "./load-band-history";
import { type LoadedSpan, missingSpan, type Span } from "./loaded-spans";

const MINUTE = 60_000;
const NOW = 1_000_000 * MINUTE;
const raw = (ts: number, mid = 100) => ({ ts, mid, b: [[mid - 1, 2]], a: [[mid + 1, "3"]] });

beforeEach(() => vi.useFakeTimers({ now: NOW }));

it("a frame contains only levels within 12 % of the price", () => {
  const levels = [[88, 1], [87.9, 1], [99, 0], ["98", "2"], [97], null];
  const frame = parseBandFrame({
    ts: 5,
    mid: 100,
    b: levels,
    a: [
      [112, 1],
      [112.1, 1],
    ],
  });
  expect([...(frame?.b ?? [])]).toEqual([88, 1, 98, 2]);
  expect([...(frame?.a ?? [])]).toEqual([112, 1]);
  expect([parseBandFrame({ ts: 5, mid: 0, b: levels }), parseBandFrame({ ts: 5, mid: 100, b: [] })]).toEqual([
    null,
    null,
  ]);
});

it("a window begins with the last earlier book, unless that book is too old", () => {
  const at = (minute: number) => ({ ts: minute * MINUTE });
  const select = (holdMs?: number) =>
    selectWindowFrames([at(0), at(5)], [at(4)], 2 * MINUTE, 10 * MINUTE, holdMs).map(({ ts }) => ts / MINUTE);
  expect(select()).toEqual([2, 4]);
  expect(select(MINUTE)).toEqual([4]);
});

it("only frames since the last break are used, because the server has the earlier ones", () => {
  const at = (minute: number) => ({ ts: minute * MINUTE });
  const slept = [at(0), at(1), at(480), at(481)];
  expect(sinceBreak(slept)).toEqual([at(480), at(481)]);
  expect([sinceBreak([]), sinceBreak(slept.slice(2))]).toEqual([[], slept.slice(2)]);
});

it("the time after the last frame is requested once more, but not endlessly", () => {
  const range = { from: NOW - 60 * MINUTE, to: NOW, resolution: "1m" } as const;
  const frame = (ts: number) => [parseBandFrame(raw(ts)) as BandFrame];
  const end = NOW - 20 * MINUTE;
  expect(knownUpTo(range, frame(end))).toBe(end);
  expect(knownUpTo({ ...range, from: end }, frame(end))).toBe(NOW);
  expect(knownUpTo(range, frame(NOW - MINUTE))).toBe(NOW);
});

it("the live book gets outer levels only from a recent server frame", () => {
  const live = { b: flatLevels([[99, 1]]), a: flatLevels([[101, 1]]) };
  const outer = (ts: number) => ({
    ts,
    b: flatLevels([
      [95, 5],
      [99, 9],
    ]),
    a: flatLevels([
      [101, 9],
      [107, 7],
    ]),
  });
  const widened = extendFrameWithOuterLevels(live, outer(NOW - MINUTE), NOW);
  expect([[...widened.b], [...widened.a]]).toEqual([
    [95, 5, 99, 1],
    [101, 1, 107, 7],
  ]);
  for (const ts of [NOW - 6 * MINUTE, NOW + 2 * MINUTE])
    expect(extendFrameWithOuterLevels(live, outer(ts), NOW)).toBe(live);
});

it("the newest missing period is loaded first, and a shorter window gets finer frames", () => {
  const window = { from: 0, to: 100 };
  expect(
    missingSpan(
      [
        { from: 20, to: 50 },
        { from: 60, to: 100 },
      ],
      window,
      5,
    ),
  ).toEqual({ from: 50, to: 60 });
  expect(missingSpan([{ from: 20, to: 100 }], window, 5)).toEqual({ from: 0, to: 20 });
  expect(missingSpan([{ from: 3, to: 98 }], window, 5)).toBeNull();
  const loaded: LoadedSpan[] = [{ from: 0, to: NOW, stepMs: 60 * MINUTE }];
  expect(heatmapHistoryRange(createHeatmapView(3 * 1440 * MINUTE, NOW), NOW, loaded)).toBeNull();
  expect(heatmapHistoryRange(createHeatmapView(360 * MINUTE, NOW), NOW, loaded)).toMatchObject({ resolution: "1m" });
});

it("if a symbol has no bands, the next symbol is tried, and a failure doesn't count as missing data", async () => {
  const range = { from: NOW - 10 * MINUTE, to: NOW, resolution: "1m" } as const;
  const load = (answers: Record<string, unknown>) =>
    loadHeatmapHistory(range, {
      symbols: ["A", "B"],
      fetchBands: async (symbol) => answers[symbol] ?? Promise.reject(new Error("offline")),
      isAborted: () => false,
    });
  const bands = { ok: true, bucketSize: 5, frames: [raw(range.from), { ts: 1 }] };
  expect(await load({ A: { ok: true, bucketSize: null }, B: bands })).toMatchObject({
    outcome: "server",
    usedSymbol: "B",
    bucketSize: 5,
    coveredFrom: range.from,
  });
  expect(await load({ A: { ok: true } })).toMatchObject({ outcome: "error", coveredFrom: null });
  expect(await load({ A: { ok: true }, B: { ok: true } })).toMatchObject({ outcome: "none", coveredFrom: range.from });
});

it("if an answer covers only a part of the period, the rest is loaded, too", async () => {
  const asked: Span[] = [];
  const whole = { from: NOW - 100 * MINUTE, to: NOW };
  const keeper = new HistoryKeeper<BandFrame>({
    failure: "",
    missing: (loaded) => missingSpan(loaded, whole, MINUTE),
    load: async (range) => {
      asked.push(range);
      const half = asked.length === 1 ? NOW - 40 * MINUTE : range.to;
      return { items: [parseBandFrame(raw(half)) as BandFrame], readTo: half, hasFailed: false };
    },
    keptPeriod: () => whole,
    onChange: () => {},
  });
  await keeper.load();
  await vi.advanceTimersByTimeAsync(300);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(asked).toEqual([whole, { from: NOW - 40 * MINUTE, to: NOW }]);
  expect([keeper.status, keeper.items.length]).toEqual(["server", 2]);
  keeper.end();
});

it("a failed load is repeated only after a pause", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const load = vi.fn(async () => ({ items: [], readTo: 0, hasFailed: true }));
  const missing = () => ({ from: 0, to: NOW });
  const keeper = new HistoryKeeper({
    failure: "f",
    retryMs: 15_000,
    missing,
    load,
    keptPeriod: missing,
    onChange: () => {},
  });
  await keeper.load();
  expect([keeper.status, warn.mock.calls]).toEqual(["error", [["f", 15_000, "ms"]]]);
  keeper.keepUp();
  await vi.advanceTimersByTimeAsync(14_000);
  expect(load).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(1000);
  expect(load).toHaveBeenCalledTimes(2);
  keeper.end();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(load).toHaveBeenCalledTimes(2);
});

it("loading stops at the limit of items, until the view changes", async () => {
  let window = { from: NOW - 1000 * MINUTE, to: NOW };
  const load = vi.fn(async ({ to }: Span) => ({
    items: Array.from({ length: 10 }, (_, at) => ({ ts: to - at * MINUTE })),
    readTo: to,
    hasFailed: false,
  }));
  const keeper = new HistoryKeeper({
    failure: "",
    mostItems: 30,
    missing(loaded) {
      const missing = missingSpan(loaded, window, MINUTE);
      return missing && { from: missing.to - 10 * MINUTE, to: missing.to };
    },
    load,
    keptPeriod: () => window,
    onChange: () => {},
  });
  await keeper.load();
  await vi.advanceTimersByTimeAsync(10_000);
  keeper.keepUp();
  await vi.advanceTimersByTimeAsync(10_000);
  expect([load.mock.calls.length, keeper.items.length]).toEqual([3, 30]);
  window = { from: NOW - 3000 * MINUTE, to: NOW - 2900 * MINUTE };
  await keeper.load();
  expect(load).toHaveBeenCalledTimes(4);
  keeper.end();
});
