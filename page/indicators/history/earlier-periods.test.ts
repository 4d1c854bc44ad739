import { afterEach, expect, test, vi } from "vitest";
import type { IndicatorContext } from "../../feeds/maths/study";
import { barBucket } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";
import { type IndicatorRun, runIndicator } from "../engine/run-indicator";
import { testBars } from "../engine/test-bars";
import { subscribeIndicatorRecompute } from "../recompute";

const HOUR = 3600;
const DAY = 24 * HOUR;
const MINUTES = testBars(15_000, 300);
const newestOf = ({ slots }: IndicatorRun, bars: readonly Candle[]) =>
  slots.map(({ output }) => output.value(bars.length - 1));

/** Returns longer candles of the same market, with the times of a clock that is `ahead` seconds ahead of UTC. */
function longer(timeframe: string, ahead: number): number[][] {
  const candles = new Map<number, number[]>();
  for (const { time, open, high, low, close, volume = 0 } of MINUTES) {
    const begin = barBucket(timeframe, (time + ahead) * 1000)?.time ?? 0;
    const [, first = open, top = high, bottom = low, , sum = 0] = candles.get(begin) ?? [];
    candles.set(begin, [begin, first, Math.max(top, high), Math.min(bottom, low), close, sum + volume]);
  }
  return [...candles.values()];
}

const base = { symbol: "BTCUSD", timeframe: "M5", quelle: null, marktTyp: null } as const;
const account = { connectionId: "a", broker: "b", symbol: "BTCUSD.m", isElsewhere: false };
const SOURCES: [string, IndicatorContext][] = [
  ["an account", { ...base, account, barsAhead: 2 * HOUR }],
  ["an exchange", { ...base, quelle: "binance" }],
];
const LEVELS: [string, Record<string, string | boolean>][] = [
  ["pivots", { zeitraum: "tag" }],
  ["pivots", { zeitraum: "woche" }],
  ["pivots", { zeitraum: "monat", method: "fibonacci" }],
  ["eroeffnung", { zeige_woche: true, zeige_monat: true }],
];

let isAway = false;
const asked = vi.fn();
vi.stubGlobal("terminal", {
  bridge: {
    history: async ({ count, from_pos }: { count: number; from_pos: number }) => {
      asked();
      if (isAway) return { ok: false, error: "no answer" };
      const bars = longer("H1", 2 * HOUR);
      return {
        ok: true,
        result: { bars: bars.slice(Math.max(0, bars.length - from_pos - count), bars.length - from_pos) },
      };
    },
  },
});
vi.stubGlobal("fetch", async () => {
  asked();
  return Response.json(longer("D1", 0).map(([time = 0, ...rest]) => [time * 1000, ...rest]));
});
vi.setSystemTime(((MINUTES.at(-1)?.time ?? 0) + 60) * 1000);
afterEach(() => asked.mockClear());

const barsFor = ({ barsAhead }: IndicatorContext) =>
  MINUTES.map((bar) => ({ ...bar, time: bar.time + (typeof barsAhead === "number" ? barsAhead : 0) }));

test.each(SOURCES.flatMap(([name, context]) => LEVELS.map(([id, params]) => [name, id, params, context] as const)))(
  "on a new chart of %s, %s %o has the same newest values as with all bars",
  async (_, defId, params, context) => {
    const all = barsFor(context);
    for (const count of [1, 50, 500, 3000]) {
      const bars = all.slice(-count);
      const run = runIndicator({ defId, params }, bars, context);
      if (Number.isNaN(newestOf(run, bars)[0])) await new Promise<void>((come) => subscribeIndicatorRecompute(come));
      run.follow(bars);
      expect(newestOf(run, bars)).toEqual(newestOf(runIndicator({ defId, params }, all, context), all));
      expect(run.reach).toEqual({ bars: 0, since: Number.POSITIVE_INFINITY });
    }
  },
);

test("if a page of an exchange's history is lost, the older pages are still loaded", async () => {
  const all = testBars(6600, 4 * HOUR);
  const rows = [...new Set(all.map(({ time }) => time - (time % DAY)))].map((begin) => {
    const day = all.filter(({ time }) => time >= begin && time < begin + DAY);
    const [high, low] = [Math.max(...day.map((bar) => bar.high)), Math.min(...day.map((bar) => bar.low))];
    return [begin * 1000, day[0]?.open, high, low, day.at(-1)?.close, 1] as const;
  });
  let pages = 0;
  vi.stubGlobal("fetch", async (url: string) => {
    const query = new URL(url).searchParams;
    const older = rows.filter(([ms]) => ms < Number(query.get("endTime")));
    const isLost = [2, 3].includes(++pages);
    return Response.json(
      isLost ? {} : { code: "00000", data: older.slice(-Math.min(200, Number(query.get("limit")))) },
    );
  });
  vi.setSystemTime((all.at(-1)?.time ?? 0) * 1000);
  const context = { ...base, timeframe: "H4", quelle: "bitget", marktTyp: "spot" } as const;
  const instance = { defId: "pivots", params: { zeitraum: "jahr" } };
  const bars = all.slice(-500);
  const run = runIndicator(instance, bars, context);
  await new Promise<void>((come) => subscribeIndicatorRecompute(come));
  run.follow(bars);
  expect(newestOf(run, bars)).toEqual(newestOf(runIndicator(instance, all, context), all));
});

test("if longer candles can't be loaded, older bars of the chart are requested", async () => {
  isAway = true;
  const context = { ...base, account: { ...account, connectionId: "away" }, barsAhead: 0 };
  const bars = MINUTES.slice(-50);
  const run = runIndicator({ defId: "pivots", params: { zeitraum: "woche" } }, bars, context);
  expect(run.reach.since).toBe(Number.POSITIVE_INFINITY);
  await vi.waitFor(() => {
    run.follow(bars);
    expect(run.reach.since).toBeLessThan(bars[0]?.time ?? 0);
  });
  expect(asked).toHaveBeenCalledTimes(1);
});
