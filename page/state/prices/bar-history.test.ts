import { expect, test, vi } from "vitest";
import type { BridgeCallResult } from "../../../src/page-api/types";
import { installHost } from "../test-host";
import { fetchHistoryPage, loadHistoryPaged } from "./bar-history";
import { cutAtLastGap, isPlausibleGap } from "./candles";

const at = (text: string) => Date.parse(`${text}Z`) / 1000;

test.each([
  ["M5", "2026-03-06T21:55", "2026-03-08T22:00", true, "a weekend"],
  ["H1", "2026-03-03T10:00", "2026-03-03T13:00", true, "hours without a trade"],
  ["H1", "2026-03-03T23:00", "2026-03-04T01:30", true, "the change of day"],
  ["H1", "2026-03-03T10:00", "2026-03-04T14:30", false, "a day and a half within the week"],
  ["H1", "2026-03-03T10:00", "2026-03-03T10:30", false, "less than a bar"],
  ["D1", "2026-03-06T00:00", "2026-03-09T00:00", true, "Friday to Monday"],
  ["d1", "2026-03-03T00:00", "2026-03-06T00:00", false, "two missing days"],
  ["D1", "2025-12-23T00:00", "2025-12-29T00:00", true, "Christmas of German shares"],
  ["D1", "2026-11-25T00:00", "2026-11-27T00:00", true, "Thanksgiving"],
  ["H1", "2026-05-13T17:00", "2026-05-15T09:00", true, "Ascension Day of Swiss shares"],
  ["M15", "2026-04-02T22:45", "2026-04-07T01:15", true, "Easter"],
  ["W1", "2026-03-02T00:00", "2026-03-16T00:00", false, "a missing week"],
  ["MN", "2026-02-01T00:00", "2026-03-01T00:00", true, "a short month"],
])("%s from %s to %s: plausible %s (%s)", (timeframe, from, to, plausible) => {
  expect(isPlausibleGap(at(from), at(to), timeframe)).toBe(plausible);
  const bars = [from, to].map((time) => ({ time: at(time), open: 1, high: 1, low: 1, close: 1 }));
  expect(cutAtLastGap(bars, timeframe)).toHaveLength(plausible ? 2 : 1);
});

/** Installs a fake bridge program that has `total` one-minute bars, and rejects requests for more than `most` bars. */
function installHistory(total: number, most: number) {
  const counts: number[] = [];
  const newest = at("2026-03-04T12:00");
  const history = async ({ count, from_pos }: Record<string, unknown>): Promise<BridgeCallResult> => {
    counts.push(count as number);
    if ((count as number) > most) return { ok: false, error: "RPC error: Response TOO LARGE" };
    const size = Math.min(count as number, total - (from_pos as number));
    const oldest = (from_pos as number) + size - 1;
    const bars = Array.from({ length: size }, (_, i) => [newest - 60 * (oldest - i), 1, 2, 1, 1, 9]);
    return { ok: true, result: { bars } };
  };
  installHost({ bridge: { history } });
  return counts;
}

test("a request that is too large for the bridge is halved, down to 250 bars", async () => {
  const counts = installHistory(1000, 100);
  const page = await fetchHistoryPage("c", "EURUSD", "M1", 0, 99_999);
  expect(counts).toEqual([5000, 2500, 1250, 625, 312, 250]);
  expect(page).toMatchObject({ bars: [], received: 0, error: "RPC error: Response TOO LARGE", requested: 250 });
  expect((await fetchHistoryPage("c", "EURUSD", "M1", 0, 101)).requested).toBe(101);
});

test("pages are joined without gaps or duplicates, even if the bridge program can't send full pages", async () => {
  const counts = installHistory(1100, 400);
  const progress = vi.fn();
  const bars = await loadHistoryPaged("c", "EURUSD", "M1", (list, state) => progress(list.length, state), undefined, {
    firstPage: 100,
    pageSize: 800,
  });
  expect(counts).toEqual([100, 800, 400, 800, 400, 800, 400]);
  expect(bars).toHaveLength(1100);
  expect(bars.every((bar, i) => i === 0 || bar.time - (bars[i - 1]?.time ?? 0) === 60)).toBe(true);
  expect(progress.mock.lastCall).toEqual([1100, { page: 4, done: true, rawTotal: 1100 }]);
  let asked = 0;
  expect(
    await loadHistoryPaged(
      "c",
      "EURUSD",
      "M1",
      () => {},
      () => ++asked > 2,
      { firstPage: 100 },
    ),
  ).toHaveLength(100);
});

test("a bar with invalid prices is left out, but still counts as a position", async () => {
  const bad = [[2, 0, 0, 0, 0, 0], [3, 1, 2, 1, null, 5], [4, 1, 2, 3, 1, 5], [5, 1, "2", 1, 1, 5], null];
  const bars = [[1, 1, 2, 1, 1, 5], ...bad, [6, 1, 2, 1, 2, 5]];
  installHost({ bridge: { history: async () => ({ ok: true, result: { bars } }) } });
  const page = await fetchHistoryPage("c", "EURUSD", "M1", 0, 7);
  expect(page).toMatchObject({ bars: [{ time: 1 }, { time: 6 }], received: 7, error: null });
});

test("a day with invalid prices doesn't hide the days before it", async () => {
  const days = ["2026-03-02", "2026-03-03", "2026-03-04", "2026-03-05", "2026-03-06"].map((day) => at(`${day}T00:00`));
  const history = async ({ from_pos }: Record<string, unknown>): Promise<BridgeCallResult> => ({
    ok: true,
    result: { bars: from_pos === 0 ? days.map((time, day) => [time, 1, 2, day === 2 ? 0 : 1, 1, 5]) : [] },
  });
  installHost({ bridge: { history } });
  const bars = await loadHistoryPaged("c", "EURUSD", "D1", () => {});
  expect(bars.map(({ time }) => days.indexOf(time))).toEqual([0, 1, 3, 4]);
});
