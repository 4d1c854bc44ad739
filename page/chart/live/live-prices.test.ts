import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { Tick } from "../../../src/page-api/types";
import { AccountClockStore } from "../../state/accounts/account-clock";
import { timeframeSeconds } from "../../state/prices/timeframes";
import { installHost, later, pushChannel, serverOf } from "../../state/test-host";
import type { Candle } from "../../state/types";
import { ForeignClock, serverClock } from "../../state/when";
import type { PriceChart } from "../price-chart/price-chart";
import { applyTickToBar } from "./apply-tick-to-bar";
import { followBitgetPrices } from "./bitget-prices";
import { followBrokerPrices } from "./broker-prices";
import { detectFeedHourOffset } from "./feed-clock";
import { LiveBars, type LivePanel } from "./live-bars";

const at = (text: string) => Date.parse(`${text}Z`) / 1000;
const clockOf = (seconds: number) => new Date(seconds * 1000).toISOString().slice(0, 16);
const bar = (time: number, price = 1): Candle => ({ time, open: price, high: price, low: price, close: price });

const idlePanel: Omit<LivePanel, "bars" | "chart"> = {
  priceChanged: () => {},
  marginBars: () => 0,
  autoScroll: () => false,
  lastInputMs: () => Number.NEGATIVE_INFINITY,
  meansSinceRef: { current: Number.POSITIVE_INFINITY },
  setStatus: () => {},
  barsChanged: () => {},
};

type ReadBars = (timeframe: string, count: number) => number[][] | Promise<number[][]>;

/**
 * Opens a panel with one bar, and follows the prices of its account. `read` returns the account's own bars. If
 * `isElsewhere` is true, the bars come from the server.
 */
function chartOf(timeframe: string, newest: string, read: ReadBars, isElsewhere = false) {
  const ticks = pushChannel<Tick>();
  const history = vi.fn(async (request: { timeframe: string; count: number }) => ({
    ok: true as const,
    result: { bars: isElsewhere ? [] : await read(request.timeframe, request.count) },
  }));
  const lent = serverOf({
    "/api/market/history": async ({ url }) => {
      const { searchParams } = new URL(url);
      const bars = isElsewhere ? await read(searchParams.get("tf") ?? "", Number(searchParams.get("limit"))) : [];
      return { bars: bars.map(([time, open, high, low, close]) => ({ time, open, high, low, close })) };
    },
  });
  const subscribeTicks = async () => ({ ok: true as const, result: {} });
  installHost({ bridge: { onTick: ticks.on, history, subscribeTicks }, api: { fetch: lent.fetch } });
  const bars = [bar(at(newest))];
  const chart = {
    isOnPage: () => true,
    writeNewest: vi.fn((list: readonly Candle[]) => list.length),
    setSeriesData: vi.fn(() => true),
    newestTime: 0,
  };
  const meansSinceRef = { current: Number.POSITIVE_INFINITY };
  const panel = { ...idlePanel, bars: () => bars, chart: () => chart as unknown as PriceChart, meansSinceRef };
  const live = new LiveBars(panel);
  const stop = followBrokerPrices({ connectionId: "c", symbol: "S", timeframe, panelId: "p", isElsewhere }, live);
  const price = async (when: string, value = 2, tick: Partial<Tick> = {}) => {
    vi.setSystemTime(`${when}Z`);
    ticks.send({ connection_id: "c", symbol: "S", bid: value - 0.5, ask: value + 0.5, time: null, ...tick });
    await vi.advanceTimersByTimeAsync(0);
  };
  return { bars, times: () => bars.map(({ time }) => clockOf(time)), price, stop, chart, history, live };
}

/** Returns the newest M1 bar of an account whose market is open. The account's clock is `hoursAhead` of UTC. */
const runningM1 = (hoursAhead: number) => (timeframe: string) =>
  timeframe === "M1" ? [[Math.floor(Date.now() / 60_000) * 60 + hoursAhead * 3600, 1, 1, 1, 1, 1]] : [];
const noHistory = () => [];
/**
 * Returns the bars of an account until now, or until `until`. All prices are 9. With `finished`, the running bar is
 * left out.
 */
const allBars =
  (hoursAhead: number, { finished = false, until = "" } = {}): ReadBars =>
  (timeframe, count) => {
    const length = timeframeSeconds(timeframe);
    const now = (until ? at(until) : Date.now() / 1000) + hoursAhead * 3600;
    const end = Math.floor(now / length) + (finished ? 0 : 1);
    return Array.from({ length: count }, (_, position) => [(end - count + position) * length, 9, 9, 9, 9, 9]);
  };

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

describe("prices of a MetaTrader account", () => {
  // 2026-03-06 is a Friday.
  test.each<[string, string, ReadBars, string, string[], string[]]>([
    [
      "create no M15 bars for times without prices",
      "M15",
      runningM1(0),
      "2026-03-04T10:00",
      ["2026-03-04T10:07", "2026-03-04T10:31"],
      ["2026-03-04T10:30"],
    ],
    [
      "create no M15 bars for times without prices, even if the account's clock is unknown",
      "M15",
      noHistory,
      "2026-03-04T10:00",
      ["2026-03-04T10:07", "2026-03-04T10:31"],
      ["2026-03-04T10:30"],
    ],
    [
      "begin a new H1 bar after the weekend",
      "H1",
      runningM1(0),
      "2026-03-06T21:00",
      ["2026-03-08T22:05", "2026-03-08T22:50", "2026-03-08T23:00"],
      ["2026-03-08T22:00", "2026-03-08T23:00"],
    ],
    [
      "begin a new H1 bar at the account's time",
      "H1",
      runningM1(2),
      "2026-03-06T23:00",
      ["2026-03-08T22:05", "2026-03-08T23:01"],
      ["2026-03-09T00:00", "2026-03-09T01:00"],
    ],
    [
      "begin a new M1 bar after minutes without prices",
      "M1",
      runningM1(3),
      "2026-03-04T13:00",
      ["2026-03-04T10:07", "2026-03-04T10:07", "2026-03-04T10:09"],
      ["2026-03-04T13:07", "2026-03-04T13:09"],
    ],
    [
      "begin a new H4 bar at the account's time",
      "H4",
      runningM1(2),
      "2026-03-04T12:00",
      ["2026-03-04T13:59", "2026-03-04T14:00"],
      ["2026-03-04T16:00"],
    ],
    [
      "begin no H4 bar while the account's clock is unknown",
      "H4",
      noHistory,
      "2026-03-04T12:00",
      ["2026-03-04T13:59", "2026-03-04T19:00"],
      [],
    ],
  ])("%s", async (_, timeframe, m1, newest, ticks, begun) => {
    const { price, times, stop } = chartOf(timeframe, newest, m1);
    for (const when of ticks) await price(when);
    expect(times()).toEqual([newest, ...begun]);
    stop();
  });

  test.each([-60, 60])("a new bar begins on time even if the computer's clock is %i s off", async (off) => {
    const worldNow = () => Date.now() - off * 1000;
    vi.setSystemTime("2026-03-04T13:30Z");
    serverClock.hear(worldNow());
    const m1: ReadBars = (code) =>
      code === "M1" ? [[Math.floor(worldNow() / 60_000) * 60 + 7200, 1, 1, 1, 1, 1]] : [];
    const { price, times, stop } = chartOf("H4", "2026-03-04T12:00", m1);
    const byComputer = (world: string) => new Date(Date.parse(`${world}Z`) + off * 1000).toISOString().slice(0, -1);
    await price(byComputer("2026-03-04T13:59:50"));
    expect(times()).toHaveLength(1);
    await price(byComputer("2026-03-04T14:00:05"));
    expect(times()).toEqual(["2026-03-04T12:00", "2026-03-04T16:00"]);
    stop();
    Object.assign(serverClock, new ForeignClock());
  });

  test("prices wait until the account's clock was read, and are shown even if reading the clock fails", async () => {
    const answer = later<number[][]>();
    const { price, bars, stop } = chartOf("H1", "2026-03-06T21:00", () => answer.promise);
    await price("2026-03-08T22:05", 5);
    await price("2026-03-08T22:05", 7);
    expect(bars).toEqual([bar(at("2026-03-06T21:00"))]);
    answer.settle([]);
    await vi.advanceTimersByTimeAsync(0);
    expect(bars).toMatchObject([{ high: 7, close: 7, open: 1 }]);
    stop();
  });

  test("reads an unknown clock again after a pause without prices", async () => {
    const m1 = vi.fn(runningM1(0)).mockImplementationOnce(noHistory);
    const { price, times, stop } = chartOf("H4", "2026-03-06T20:00", m1);
    await price("2026-03-08T22:05");
    await price("2026-03-08T22:20");
    expect(times()).toEqual(["2026-03-06T20:00", "2026-03-08T20:00"]);
    stop();
  });

  test("after the computer slept, the missed bars are loaded from the account", async () => {
    const { price, bars, times, stop } = chartOf("M15", "2026-03-04T12:00", allBars(2));
    await price("2026-03-04T10:03");
    await price("2026-03-04T10:51", 5);
    expect(times()).toEqual(["2026-03-04T12:00", "2026-03-04T12:15", "2026-03-04T12:30", "2026-03-04T12:45"]);
    expect(bars.map(({ low, close }) => [low, close])).toEqual([
      [9, 9],
      [9, 9],
      [9, 9],
      [5, 5],
    ]);
    stop();
  });

  test("when a bar has ended, the account's own bar replaces it, and the running bar gets its volume", async () => {
    const { price, bars, stop } = chartOf("M1", "2026-03-04T12:07", allBars(2));
    for (const when of ["10:07:10", "10:07:50", "10:08:01", "10:08:03"]) await price(`2026-03-04T${when}`, 20);
    expect(bars).toEqual([
      { ...bar(at("2026-03-04T12:07"), 9), volume: 9 },
      { ...bar(at("2026-03-04T12:08"), 9), high: 20, close: 20, volume: 9 },
    ]);
    stop();
  });

  test("a bar that the account doesn't have is removed", async () => {
    const { price, bars, times, live, stop } = chartOf("M15", "2026-03-06T23:45", allBars(2));
    live.noteMeansFrom(at("2026-03-06T23:45"));
    bars.push(bar(at("2026-03-07T11:07")));
    await price("2026-03-09T08:00");
    expect(times()).not.toContain("2026-03-07T11:07");
    expect(times().at(-1)).toBe("2026-03-09T10:00");
    stop();
  });

  test("an old price that a terminal repeats when it connects on the weekend begins no bar", async () => {
    const friday = allBars(2, { until: "2026-03-06T21:59" });
    const { price, times, stop } = chartOf("M15", "2026-03-06T23:45", friday);
    await price("2026-03-07T09:07");
    expect(times()).toEqual(["2026-03-06T23:45"]);
    stop();
  });

  test("a price that is repeated on the weekend doesn't change the account's clock", async () => {
    const week: ReadBars = (timeframe, count) =>
      allBars(2, Date.now() / 1000 < at("2026-03-06T22:00") ? {} : { until: "2026-03-06T21:59" })(timeframe, count);
    const { price, stop } = chartOf("M15", "2026-03-06T23:45", week);
    const clock = () => AccountClockStore.getState().ahead.c;
    AccountClockStore.setState({ ahead: {} });
    for (const second of [10, 20, 30]) await price(`2026-03-06T21:50:${second}`, second);
    // On the hour, Friday's last bar looks like the running bar of an account with another clock.
    await price("2026-03-07T10:00", 5);
    stop();
    expect(clock()).toBe("newYorkClose");
  });

  test("prices between two frames are drawn once, and invalid or other symbols' prices are ignored", async () => {
    const { price, bars, chart, stop } = chartOf("M15", "2026-03-04T10:00", runningM1(0));
    await price("2026-03-04T10:01", 5, { connection_id: "other" });
    await price("2026-03-04T10:01", 5, { symbol: "s" });
    await price("2026-03-04T10:01", 5, { bid: 0 });
    expect(bars[0]?.close).toBe(1);
    for (const value of [5, 0.75, 3]) await price("2026-03-04T10:01", value);
    vi.advanceTimersToNextFrame();
    expect(chart.writeNewest).toHaveBeenCalledTimes(1);
    expect(bars).toEqual([{ time: at("2026-03-04T10:00"), open: 1, high: 5, low: 0.75, close: 3 }]);
    stop();
    await price("2026-03-04T10:02", 9);
    expect(bars[0]?.close).toBe(3);
  });
});

describe("prices of an account whose bridge runs on another machine", () => {
  test.each<[string, string, ReadBars, string, string[], string[]]>([
    [
      "begin a bar at the account's time",
      "M15",
      allBars(2, { finished: true }),
      "2026-03-04T11:45",
      ["2026-03-04T10:07", "2026-03-04T10:14", "2026-03-04T10:16"],
      ["2026-03-04T12:00", "2026-03-04T12:15"],
    ],
    [
      "begin a bar today, even if the server has only yesterday's bars",
      "M15",
      allBars(2, { finished: true, until: "2026-03-03T15:00" }),
      "2026-03-03T16:45",
      ["2026-03-04T10:07"],
      ["2026-03-04T10:00"],
    ],
    [
      "begin an H4 bar once the server has a new minute",
      "H4",
      allBars(2, { finished: true }),
      "2026-03-04T08:00",
      ["2026-03-04T10:07", "2026-03-04T10:09", "2026-03-04T13:59", "2026-03-04T14:00"],
      ["2026-03-04T12:00", "2026-03-04T16:00"],
    ],
    [
      "begin no H4 bar while the server gets no new minutes",
      "H4",
      allBars(2, { finished: true, until: "2026-03-04T09:08" }),
      "2026-03-04T04:00",
      ["2026-03-04T10:07", "2026-03-04T10:09", "2026-03-04T14:30"],
      [],
    ],
  ])("%s", async (_, timeframe, read, newest, ticks, begun) => {
    const { price, bars, times, stop } = chartOf(timeframe, newest, read, true);
    let value = 2;
    // Both prices are ignored: the first may be old, and the second may have been sent late.
    await price(ticks[0] as string, value);
    await price(ticks[0] as string, ++value);
    for (const when of ticks) await price(when, ++value);
    expect(times()).toEqual([newest, ...begun]);
    // The new bar also contains the minutes before the first price. All their prices are 9.
    if (begun.length > 1) expect(bars[1]).toMatchObject({ open: 9, high: 9 });
    // The first bar has already ended, so no price may change it.
    expect(bars[0]?.high).not.toBe(4);
    expect(bars[0]?.open).toBe(bars[0]?.close);
    stop();
  });

  test("the last price of the week is ignored while the server repeats it on the weekend", async () => {
    const { price, times, stop, live } = chartOf("M15", "2026-03-06T23:45", allBars(2, { finished: true }), true);
    for (const when of ["2026-03-07T10:00", "2026-03-07T10:01", "2026-03-08T10:00"]) await price(when);
    expect(times()).toEqual(["2026-03-06T23:45"]);
    expect(live.lastPriceAt).toBe(0);
    stop();
  });

  test("the server isn't asked every minute for bars that it doesn't have", async () => {
    const read = vi.fn(allBars(2, { finished: true, until: "2026-03-03T20:00" }));
    const { price, stop } = chartOf("M15", "2026-03-04T11:45", read, true);
    for (let minute = 10; minute < 60; minute++) await price(`2026-03-04T10:${minute}`, minute);
    expect(read.mock.calls.filter(([timeframe]) => timeframe === "M15").length).toBeLessThan(12);
    stop();
  });

  test("the account's clock is also found if its price seldom changes", async () => {
    // In these weeks, it is summer in New York, but not in Europe.
    AccountClockStore.setState({ ahead: { c: "newYorkClose" } });
    const { price, stop } = chartOf("M15", "2026-03-09T10:00", allBars(2, { finished: true }), true);
    for (let change = 0; change < 20; change++) {
      await price(new Date((at("2026-03-09T08:30") + change * 90) * 1000).toISOString().slice(0, 19), change + 2);
      await vi.advanceTimersByTimeAsync(89_000);
    }
    stop();
    expect(AccountClockStore.getState().ahead.c).toBe("europe");
  });

  test("a price that changed while the computer slept begins no bar on the weekend", async () => {
    const lent = allBars(2, { finished: true, until: "2026-03-06T20:00" });
    const { price, times, stop } = chartOf("M15", "2026-03-06T21:45", lent, true);
    for (const [at, value] of [2, 3, 4, 5].entries()) await price(`2026-03-06T20:0${at}`, value);
    const friday = times();
    for (const when of ["2026-03-07T09:00", "2026-03-07T09:01", "2026-03-08T12:00"]) await price(when, 6);
    expect(times()).toEqual(friday);
    stop();
  });

  test.each<[string, string, number, string]>([
    ["forward in spring", "2026-03-06", 2, "2026-03-09T11:00"],
    ["back in autumn", "2026-10-30", 3, "2026-11-02T10:00"],
  ])("follow the account's clock when it is set %s", async (_, friday, before, expected) => {
    const monday = expected.slice(0, 10);
    const read: ReadBars = (timeframe, count) =>
      allBars(Date.now() / 1000 < at(`${monday}T00:00`) ? before : 5 - before, { finished: true })(timeframe, count);
    const { price, times, stop } = chartOf("H1", `${friday}T10:00`, read, true);
    for (const day of [friday, monday])
      for (let minute = 10; minute < 50; minute++) await price(`${day}T08:${minute}`, minute);
    stop();
    expect(times().at(-1)).toBe(expected);
  });

  test("begin the right bar even if the server gets old bars while the market is closed", async () => {
    let until = "2026-03-06T15:00";
    const read: ReadBars = (timeframe, count) => allBars(2, { finished: true, until })(timeframe, count);
    const { price, times, stop, live } = chartOf("M1", "2026-03-06T16:59", read, true);
    for (const when of ["2026-03-07T10:00", "2026-03-07T10:06"]) {
      vi.setSystemTime(`${when}Z`);
      live.onCheck?.();
      await vi.advanceTimersByTimeAsync(0);
      until = "2026-03-06T22:00";
    }
    expect(times().at(-1)).toBe("2026-03-06T23:59");
    until = "2026-03-08T22:05";
    await price("2026-03-08T22:05", 2);
    await price("2026-03-08T22:05", 3);
    await price("2026-03-08T22:05", 4);
    expect(times().at(-1)).toBe("2026-03-09T00:05");
    stop();
  });
});

test("a chart behind another tab isn't drawn until its tab is opened", async () => {
  let isOnPage = false;
  const writeNewest = vi.fn(() => 0);
  const panel = {
    ...idlePanel,
    bars: () => [bar(0)],
    chart: () => ({ isOnPage: () => isOnPage, writeNewest }) as unknown as PriceChart,
  };
  const live = new LiveBars(panel);
  live.changed();
  await vi.advanceTimersByTimeAsync(100);
  expect(writeNewest).not.toHaveBeenCalled();
  isOnPage = true;
  live.draw();
  await vi.advanceTimersByTimeAsync(0);
  expect(writeNewest).toHaveBeenCalledTimes(1);
});

test.each<[string, string, string, number | null]>([
  ["the running minute", "2026-03-04T12:07", "2026-03-04T10:07", 7200],
  ["the previous minute", "2026-03-04T04:59", "2026-03-04T10:00", -18000],
  ["the last minute before the weekend", "2026-03-06T21:30", "2026-03-07T10:00", null],
  ["a minute that hasn't begun yet", "2026-03-04T10:08", "2026-03-04T10:07", null],
])("finds the offset of an account's clock, or null, from %s", (_, newest, now, offset) => {
  expect(detectFeedHourOffset([{ time: at(newest) }], 60, at(now) + 20)).toBe(offset);
  expect(detectFeedHourOffset([{ time: at(newest) }], 3600, at(now))).toBeNull();
});

test("a Bitget chart requests the exchange's candles when trades may be missing, and reports when the prices end", () => {
  const sockets: { onmessage?: (event: { data: string }) => void }[] = [];
  vi.stubGlobal("WebSocket", function socket(this: (typeof sockets)[0]) {
    sockets.push(Object.assign(this, { close() {} }));
  });
  vi.stubGlobal("fetch", () => new Promise(() => {}));
  vi.setSystemTime("2026-03-04T10:00:10Z");
  const bars = [bar(at("2026-03-04T10:00"))];
  const setStatus = vi.fn();
  const requestRecovery = vi.fn();
  const panel = { ...idlePanel, bars: () => bars, chart: () => null, setStatus };
  const source = { symbol: "BTCUSD", marketType: "spot", timeframe: "M1", isCurrent: () => true } as const;
  const follow = () => followBitgetPrices({ ...source, setLastTickMs: () => {}, requestRecovery }, new LiveBars(panel));
  const price = (lastPr: string, afterSeconds: number) => {
    vi.advanceTimersByTime(afterSeconds * 1000);
    const arg = { instType: "SPOT", channel: "ticker", instId: "BTCUSDT" };
    sockets.at(-1)?.onmessage?.({ data: JSON.stringify({ arg, data: [{ lastPr, ts: String(Date.now()) }] }) });
    return requestRecovery.mock.calls.length;
  };
  const stop = follow();
  expect([price("5", 1), price("6", 5), price("7", 25), price("8", 20)]).toEqual([1, 1, 2, 3]);
  expect(bars).toMatchObject([
    { high: 7, close: 7 },
    { time: at("2026-03-04T10:01"), open: 8 },
  ]);
  vi.advanceTimersByTime(50_000);
  expect(setStatus).toHaveBeenLastCalledWith("dead");
  stop();
  const stopAgain = follow();
  expect(price("9", 1)).toBe(4);
  expect(bars.at(-1)).toMatchObject({ time: at("2026-03-04T10:01"), close: 9 });
  stopAgain();
  vi.unstubAllGlobals();
});

describe("a price of an exchange", () => {
  const newest = { ...bar(at("2026-03-04T10:00"), 10), volume: 4 };
  const tick = (when: string, last = 11) => ({ ts: `${when}Z`, last });

  test("changes a copy of the running bar, or begins the next bar", () => {
    const moved = applyTickToBar(newest, tick("2026-03-04T10:00:59"), "M1");
    expect(moved).toMatchObject({ isNew: false, bar: { ...newest, high: 11, close: 11 } });
    expect(newest.close).toBe(10);
    const begun = applyTickToBar(newest, tick("2026-03-04T10:01:00.001"), "M1");
    expect(begun).toMatchObject({ isNew: true, bar: { time: newest.time + 60, open: 11, low: 11, volume: 0 } });
    expect(applyTickToBar(null, tick("2026-03-04T10:01:07"), 10)?.bar.time).toBe(newest.time + 60);
  });

  test.each([
    ["a price that is older than the newest bar", tick("2026-03-04T09:59:59"), "M1", 0],
    [
      "a price that is older than the previous price",
      tick("2026-03-04T10:00:10"),
      "M1",
      at("2026-03-04T10:00:11") * 1000,
    ],
    ["a missing price", tick("2026-03-04T10:00:10", 0), "M1", 0],
    ["a missing time", { ts: "soon", last: 1 }, "M1", 0],
    ["an unknown timeframe", tick("2026-03-04T10:00:10"), "X9", 0],
    ["a newest bar of another timeframe", tick("2026-03-04T12:00:10"), "H4", 0],
  ])("%s changes nothing", (_, wrong, timeframe, previous) => {
    expect(applyTickToBar(newest, wrong, timeframe, previous)).toBeNull();
  });
});
