/*
 * Checks that the simulated market agrees with itself: bars of different sizes with each other,
 * ticks with bars, opening times with the calendar, and live data with the history. Many tests
 * reach the same result in two ways and compare them, so no prices have to be stored here. They
 * use a clock with speed 0 and set the time themselves, while the tick tests let the clock run on
 * fake timers.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { createClock } from "../clock";
import type { Bar } from "../types";
import { createMarket } from ".";
import { bookAt } from "./book";
import { Noise } from "./noise";
import { liquidationsBetween, newestTrades, tradesBetween } from "./tape";

/**
 * In this week, New York already has summer time and Germany does not. The time lies inside a bar
 * of each timeframe tested here, so the newest bar is unfinished.
 */
const WEDNESDAY = Date.UTC(2026, 2, 11, 14, 37, 21, 300);

beforeEach(() => {
  vi.useFakeTimers({ now: WEDNESDAY });
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * Each call makes a market with caches of its own. So two calls with equal arguments show whether
 * the results depend on anything else, such as earlier requests.
 */
const marketAt = (time = WEDNESDAY, seed = 7, alwaysOpen = false) => {
  const clock = createClock(time);
  clock.speed(0);
  return { clock, market: createMarket({ seed, clock, alwaysOpen }) };
};

/** Builds larger bars from small ones in the simplest way, to check the market's own bars. */
function group(bars: Bar[], startOf: (time: number) => number): Bar[] {
  // The bars must come oldest first: the first of a group sets its open and the last its close.
  // The map keeps the groups in the same order.
  const groups = new Map<number, Bar>();
  for (const [time, open, high, low, close, volume] of bars) {
    const start = startOf(time);
    const whole = groups.get(start);
    if (!whole) groups.set(start, [start, open, high, low, close, volume]);
    else {
      whole[2] = Math.max(whole[2], high);
      whole[3] = Math.min(whole[3], low);
      whole[4] = close;
      whole[5] += volume;
    }
  }
  return [...groups.values()];
}

/**
 * Adding volumes leaves small floating-point errors. Six decimals remove them and still keep the 5
 * digits of EURUSD.
 */
const rounded = (bars: Bar[]) => bars.map((bar) => bar.map((value) => Number(value.toFixed(6))));

describe("bars", () => {
  // The epoch was a Thursday, so the first Monday came four days later. The Wednesday of these
  // tests belongs to the week of Monday, 9 March.
  const weekStart = (time: number) => Math.floor((time - 4 * 86_400) / 604_800) * 604_800 + 4 * 86_400;
  const monthStart = (time: number) => {
    const date = new Date(time * 1000);
    return Date.UTC(date.getUTCFullYear(), date.getUTCMonth(), 1) / 1000;
  };
  const every = (seconds: number) => (time: number) => Math.floor(time / seconds) * seconds;

  it.each([
    ["M1", "M5", every(300)],
    ["M1", "M30", every(1800)],
    ["M1", "H1", every(3600)],
    ["M15", "D1", every(86_400)],
    ["H1", "W1", weekStart],
    ["H4", "MN", monthStart],
  ])("%s bars add up to the %s bars, including the unfinished bar", (small, large, startOf) => {
    const { market } = marketAt();
    // This jump happens in the newest bars, so it must show up in the unfinished bar of both
    // sizes, also under the name BTCUSDT.
    market.move("BTCUSD", 250);
    for (const name of ["EURUSD", "BTCUSDT"]) {
      // The 5000 small bars can begin in the middle of a large one, so the first group may be
      // incomplete and is dropped.
      const whole = group(market.bars(name, small, 5000), startOf).slice(1);
      expect(rounded(market.bars(name, large, whole.length))).toEqual(rounded(whole));
    }
  });

  it("bars use the clock of a broker who is ahead of UTC", () => {
    const { market } = marketAt();
    // 14:37 UTC is 16:37 for this broker, so the bar begins at 16:00.
    expect(market.bars("EURUSD", "H1", 1, undefined, 2)[0]?.[0]).toBe(Date.UTC(2026, 2, 11, 16) / 1000);
    for (const clock of [2, "newYorkClose"] as const) {
      const days = group(market.bars("EURUSD", "H1", 5000, undefined, clock), every(86_400)).slice(1);
      expect(rounded(market.bars("EURUSD", "D1", days.length, undefined, clock))).toEqual(rounded(days));
    }
    // The market opens on Sunday evening in UTC, when it is already Monday for the broker. So no bar may begin on a
    // Sunday.
    const weekdays = market.bars("EURUSD", "D1", 300, undefined, "newYorkClose").map(([time]) => time / 86_400 + 4);
    // Day 0 was a Thursday. With 4 added, the remainder is 0 for a Sunday and 1 for a Monday.
    expect(new Set(weekdays.map((day) => day % 7))).toEqual(new Set([1, 2, 3, 4, 5]));
  });

  it("bars follow New York's summer time if the broker's day ends with New York's", () => {
    const { market } = marketAt();
    const hourAt = (iso: string) => market.bars("BTCUSD", "H1", 1, Date.parse(iso), "newYorkClose")[0]?.[0];
    // New York changes its clocks at 07:00 UTC on this day, which puts the broker three hours
    // ahead instead of two. 06:30 UTC is 08:30 for the broker, but 07:30 UTC is 10:30, so the hour
    // from 9:00 does not exist.
    expect(hourAt("2026-03-08T06:30Z")).toBe(Date.UTC(2026, 2, 8, 8) / 1000);
    expect(hourAt("2026-03-08T07:30Z")).toBe(Date.UTC(2026, 2, 8, 10) / 1000);
  });

  it.each([
    ["M5", every(300)],
    ["M30", every(1800)],
    ["H1", every(3600)],
    ["H4", every(14_400)],
    ["D1", every(86_400)],
  ])("%s bars contain only the second of the two equal hours in autumn", (timeframe, startOf) => {
    // The clocks go back at 06:00 UTC, so 05:30 and 06:30 UTC are both 08:30 for the broker. The
    // first two times are inside the repeated hour, when 08:55 has already been once and is still
    // to come again. The third is after it.
    for (const now of ["2026-11-01T06:20Z", "2026-11-01T06:50Z", "2026-11-01T09:50Z"]) {
      const { market } = marketAt(Date.parse(now));
      const whole = group(market.bars("BTCUSD", "M1", 5000, undefined, "newYorkClose"), startOf).slice(1);
      const bars = market.bars("BTCUSD", timeframe, whole.length, undefined, "newYorkClose");
      expect(rounded(bars)).toEqual(rounded(whole));
    }
  });

  it("bars are valid, and stay the same when time passes", () => {
    const { clock, market } = marketAt();
    const before = market.bars("XAUUSD", "M5", 300);
    for (const [, open, high, low, close] of before) {
      expect(high).toBeGreaterThanOrEqual(Math.max(open, close));
      expect(low).toBeLessThanOrEqual(Math.min(open, close));
      expect(low).toBeGreaterThan(0);
    }
    clock.set(WEDNESDAY + 3 * 3_600_000);
    // The last bar is left out, because it was unfinished in the first request and has had time to
    // change since.
    expect(market.bars("XAUUSD", "M5", 300, WEDNESDAY).slice(0, -1)).toEqual(before.slice(0, -1));
    expect(marketAt().market.bars("XAUUSD", "M5", 300)).toEqual(before);
    expect(marketAt(WEDNESDAY, 8).market.bars("XAUUSD", "M5", 300)).not.toEqual(before);
  });

  it("there are no bars at weekends, unless the market is always open", () => {
    const saturday = Date.UTC(2026, 2, 14, 12);
    const { market } = marketAt(saturday);
    expect(market.isOpen("EURUSD")).toBe(false);
    // Trading ends at 17:00 in New York, which is 21:00 UTC in summer time, so Friday's last hour
    // begins at 20:00.
    expect(market.bars("EURUSD", "H1", 1)[0]?.[0]).toBe(Date.UTC(2026, 2, 13, 20) / 1000);
    expect(market.quote("EURUSD")?.bid).toBe(market.bars("EURUSD", "M1", 1)[0]?.[4]);
    expect(market.isOpen("BTCUSD")).toBe(true);
    expect(marketAt(saturday, 7, true).market.isOpen("EURUSD")).toBe(true);
  });

  // Weekends are left out, so a German holiday on a Saturday is missing from the list. American
  // ones move: in 2021, 4 July was a Sunday and 5 July is closed instead. 31 December 2021 stays
  // open, although the New Year's Day after it was a Saturday.
  it.each([
    ["DAX40", 2026, "01-01 04-03 04-06 05-01 12-24 12-25 12-31"],
    ["KORB.DE", 2027, "01-01 03-26 03-29 12-24 12-31"],
    ["TLRG.US", 2021, "01-01 01-18 02-15 04-02 05-31 06-18 07-05 09-06 11-25 12-24"],
    ["TLRG.US", 2022, "01-17 02-21 04-15 05-30 06-20 07-04 09-05 11-24 12-26"],
    ["XAUUSD", 2026, "01-01 12-25"],
    ["BTCUSD", 2026, ""],
  ])("%s has no trading on the holidays of %i", (name, year, holidays) => {
    // 15:00 UTC is 17 or 18 hours after the close in New York, depending on summer time. All these
    // markets are open then, so on a weekday only a holiday can close them.
    const days = Array.from({ length: 365 }, (_, day) => Date.UTC(year, 0, 1 + day, 15));
    const weekdays = days.filter((at) => new Date(at).getUTCDay() % 6 !== 0);
    const closedIn = ({ market }: ReturnType<typeof marketAt>) =>
      weekdays.filter((at) => !market.isOpen(name, at)).map((at) => new Date(at).toISOString().slice(5, 10));
    expect(closedIn(marketAt()).join(" ")).toBe(holidays);
    expect(closedIn(marketAt(WEDNESDAY, 7, true))).toEqual([]);
  });

  it("bars from ten years ago take no more work than today's bars", () => {
    const { market } = marketAt();
    // The spy counts the random values drawn, while the real method still runs. The count stays
    // low for old bars because levels are calculated in blocks of 256 trading days, each between
    // two fixed values.
    const work = vi.spyOn(Noise.prototype, "at");
    const workOf = (until?: number) => {
      work.mockClear();
      expect(market.bars("EURUSD", "M1", 5000, until)).toHaveLength(5000);
      return work.mock.calls.length;
    };
    const today = workOf();
    expect(today).toBeGreaterThan(0);
    expect(workOf(Date.UTC(2016, 5, 1))).toBeLessThan(2 * today);
  });
});

describe("ticks", () => {
  it("ticks add up to the candle in the history", () => {
    // The clock starts 1 ms before the minute, so after 60,000 ms it stands at 14:38:59.999, still
    // inside the bar that is checked.
    const start = Date.UTC(2026, 2, 11, 14, 38);
    const clock = createClock(start - 1);
    const market = createMarket({ seed: 7, clock });
    const prices: number[] = [];
    const end = market.onTick("BTCUSD", ({ bid }) => prices.push(bid));
    vi.advanceTimersByTime(60_000);
    end();
    const [, open, high, low, close] = market.bars("BTCUSD", "M1", 1, start)[0] as Bar;
    // The first tick comes after the bar has opened and may miss the opening price, so this price
    // is added to the ticks before comparing.
    expect([open, Math.max(open, ...prices), Math.min(open, ...prices), prices.at(-1)]).toEqual([
      open,
      high,
      low,
      close,
    ]);
    expect(vi.getTimerCount()).toBe(0);
  });

  it("ticks stop while trading is halted", () => {
    const clock = createClock(WEDNESDAY);
    const market = createMarket({ seed: 7, clock });
    const listener = vi.fn();
    market.onTick("EURUSD", listener);
    market.halt("EURUSD", true);
    const quote = market.quote("EURUSD");
    vi.advanceTimersByTime(10_000);
    expect(listener).not.toHaveBeenCalled();
    // The instrument's time stands still too, so even the `time` of the quote must be equal.
    expect(market.quote("EURUSD")).toEqual(quote);
    market.halt("EURUSD", false);
    vi.advanceTimersByTime(10_000);
    expect(listener).toHaveBeenCalled();
  });
});

it("no trade is lost between two pages of the history", () => {
  const { market } = marketAt();
  const trades = tradesBetween(market, "ETHUSD", WEDNESDAY - 60_000, WEDNESDAY).reverse();
  const paged = [];
  // Each page has one trade, and the next page ends 1 ms before it. If two trades had the same
  // time, one would be skipped here.
  for (let end = WEDNESDAY; paged.length < trades.length; end = (paged.at(-1)?.time ?? 0) - 1)
    paged.push(...newestTrades(market, "ETHUSD", 1, 0, end));
  expect(paged).toEqual(trades);
});

it("live liquidations are the same as those in the history", () => {
  const { clock, market } = marketAt();
  const live = [];
  for (let time = WEDNESDAY; time < WEDNESDAY + 600_000; time += 1000) {
    clock.set(time + 999);
    live.push(...liquidationsBetween(market, "ETHUSD", time, time + 999));
  }
  // Without this, two empty lists would pass as equal.
  expect(live.length).toBeGreaterThan(3);
  expect(liquidationsBetween(market, "ETHUSD", WEDNESDAY, WEDNESDAY + 599_999)).toEqual(live);
});

it.each([
  ["BTCUSD", 0.4],
  ["ETHUSD", 0.4],
  ["ETHUSD", 1],
])("the order book of %s has empty prices, and fewer of them at a large exchange", (name, share) => {
  const { clock, market } = marketAt();
  const reachOf = (venue: number) => {
    const { bids, asks } = bookAt(market, name, clock.now(), 50, venue);
    const [prices, best] = [[...bids.keys()], asks.keys().next().value ?? 0];
    expect(prices).toEqual([...prices].sort((one, other) => other - one));
    expect(best).toBeGreaterThan(prices[0] ?? 0);
    // This is how far the listed bids reach below the best ask, as a share of the price. The
    // number of bids is limited, so they reach further when more prices between them are empty.
    // That is why half the share must give a larger result.
    return 1 - (prices.at(-1) ?? 0) / best;
  };
  expect(reachOf(share)).toBeGreaterThan(0.0001);
  expect(reachOf(share)).toBeLessThan(0.002);
  expect(reachOf(share / 2)).toBeGreaterThan(reachOf(share));
});
