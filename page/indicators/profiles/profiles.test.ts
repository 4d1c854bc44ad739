import { renderHook } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import type { ChartOverlayProps } from "../../chart/contract";
import type { Candle } from "../../state/types";
import { testBars } from "../engine/test-bars";
import { type Period, periodStart } from "../maths/times";
import { buildSessionProfiles, computeOverlayProfile, selectProfileBars } from "./overlay-profiles";
import { computePriceStepProfile, profilePriceStep } from "./price-steps";
import { ProfileOverlayStore, sanitizeProfileOverlayConfig } from "./profile-store";
import { computeSessionProfiles, sessionKeyForBar } from "./session-profiles";
import { VolumeProfile } from "./VolumeProfile";

const DAY = 86_400;
/** 2025-01-01, a Wednesday. */
const START = Date.UTC(2025, 0, 1) / 1000;

const bar = (low: number, high: number, volume = 1, time = START): Candle => ({
  time,
  open: low,
  high,
  low,
  close: high,
  volume,
});

test.each([
  [0, 1],
  [-5, 1],
  [65_000, 25],
  [95_400, 50],
  [20_000, 10],
  [5970, 2.5],
  [3400, 1],
  [150.2, 0.05],
  [1.085, 0.0005],
  [0.2, 0.0001],
])("a price of %d is divided into steps of %d", (price, step) => expect(profilePriceStep(price)).toBe(step));

test("a candle's volume is spread evenly over the steps that it touches", () => {
  const profile = computePriceStepProfile([bar(99.99, 100.01, 10)], 0.05);
  expect(profile?.stufen.map(({ preis, volumen }) => [preis.toFixed(2), volumen])).toEqual([
    ["99.95", 5],
    ["100.00", 5],
  ]);
});

/** Returns one candle for each volume, at the prices 0, 1, 2 and so on. */
const steps = (...volumes: number[]) => volumes.map((volume, price) => bar(price, price, volume));

test.each([
  ["the lower of two equal steps is the point of control", steps(1, 9, 1, 9), { poc: 1.5 }],
  ["it grows upwards if both neighbours are equal", steps(2, 6, 2), { val: 1, vah: 3 }],
  ["it grows towards the neighbour with more volume", steps(3, 6, 2), { val: 0, vah: 2 }],
  ["it is a single step if that has enough volume", steps(1, 8, 1), { val: 1, vah: 2 }],
  ["it includes steps without volume between two others", [bar(0, 0, 5), bar(3, 3, 5)], { val: 0, vah: 4 }],
  ["it is the lowest step if there is no volume", steps(0, 0, 0), { poc: 0.5, val: 0, vah: 1 }],
])("value area: %s", (_, candles, expected) => expect(computePriceStepProfile(candles, 1)).toMatchObject(expected));

test.each([
  ["a coin that lost almost all of its value", [bar(20, 50, 1, START), bar(0.00005, 0.00006, 1, START + DAY)]],
  ["extreme prices", [bar(1e-9, 1e12, 1, START), bar(1e-9, 1e-9, 1, START + DAY)]],
])("the number of price steps is limited: %s", (_, candles) => {
  for (const { stufe, stufen } of [...buildSessionProfiles(candles, "tag"), computeOverlayProfile(candles)].flatMap(
    (profile) => profile ?? [],
  )) {
    expect(stufen.length).toBeLessThanOrEqual(20_001);
    expect(stufe.toExponential()).toMatch(/^(1|2\.5|5)e/);
  }
  expect(computeOverlayProfile(candles)?.stufen.length).toBeGreaterThan(1000);
});

test.each([
  [23, `S${START}`],
  [3, `S${START - DAY}`],
  [12, null],
  [22, `S${START}`],
  [6, null],
])("with a window from 22 to 6 o'clock, %d o'clock belongs to %s", (hour, key) =>
  expect(sessionKeyForBar({ time: START + hour * 3600 }, "fenster", 22, 6)).toBe(key),
);

test("each session gets a profile, and the oldest comes first", () => {
  const candles = [0, 1, 5, 31].map((day) => bar(1000, 1001, 1, START + day * DAY));
  const count = (mode: Parameters<typeof computeSessionProfiles>[1]) => computeSessionProfiles(candles, mode).profile;
  expect(count("tag").map(({ von }) => von)).toEqual(candles.map(({ time }) => time));
  // 2025-01-06 is a Monday, so a new week begins there.
  expect(count("woche").map(({ kerzen }) => kerzen)).toEqual([2, 1, 1]);
  expect(count("monat").map(({ kerzen }) => kerzen)).toEqual([3, 1]);
  expect(count("composite")).toHaveLength(1);
  expect(computeSessionProfiles([], "tag")).toEqual({ stufe: 1, profile: [] });
});

test("the overlay draws the sixty newest sessions, and nothing without volume", () => {
  const days = Array.from({ length: 70 }, (_, day) => bar(1, 2, 1, START + day * DAY));
  expect(buildSessionProfiles(days, "tag").map(({ von }) => von)).toEqual(days.slice(10).map(({ time }) => time));
  expect(computeOverlayProfile(days.slice(0, 1))).toBeNull();
  const idle = days.map((day) => ({ ...day, volume: 0 }));
  expect([computeOverlayProfile(idle), buildSessionProfiles(idle, "woche")]).toEqual([null, []]);
});

test("a single profile covers the visible bars, the last day or the last week", () => {
  const hours = Array.from({ length: 400 }, (_, hour) => bar(1, 2, 1, START + hour * 3600));
  const count = (
    ...[bereich, view]: [Parameters<typeof selectProfileBars>[1], Parameters<typeof selectProfileBars>[2]]
  ) => selectProfileBars(hours, bereich, view).length;
  expect(count("sichtbar", { from: 10, to: 19 })).toBe(10);
  expect(count("sichtbar", null)).toBe(0);
  expect(count("sichtbar", "unknown")).toBe(300);
  // The bars cover 16 days and 16 hours, so the last day is a Friday with 16 bars.
  expect(count("tag", null)).toBe(16);
  expect(count("woche", null)).toBe(4 * 24 + 16);
});

test.each([
  ["M1", 60],
  ["M5", 300],
  ["M15", 900],
])("%s: no profile is drawn for a day, week or month with missing bars", (_, seconds) => {
  const all = testBars(12_000, seconds);
  const newest = all.at(-1)?.time ?? 0;
  for (const count of [500, 1100, 1700, 5000, 9000]) {
    const bars = all.slice(-count);
    const holds = (period: Period) => (bars[0]?.time ?? 0) <= periodStart(newest, period);
    for (const range of ["tag", "woche"] as const) {
      const [shown, whole] = [bars, all].map((of) => computeOverlayProfile(selectProfileBars(of, range, null)));
      expect(shown).toEqual(holds(range) ? whole : null);
    }
    for (const each of ["tag", "woche", "monat"] as const) {
      const shown = buildSessionProfiles(bars, each);
      expect(shown).toEqual(buildSessionProfiles(all, each).slice(-shown.length || all.length));
      expect(shown.length > 0).toBe(holds(each));
    }
  }
});

test("the profile of a week requests all candles since Monday at midnight by the account's clock", () => {
  const need = vi.fn();
  const refs = { barsRef: { current: [bar(1, 2, 1, START)] }, chartRef: {}, seriesRef: {} };
  const look = { colours: {}, design: {} };
  const account = { timeframe: "H1", brokerBinding: { connectionId: "mt5-1" } };
  const chart = { ...refs, ...account, look, need, panelId: "week" } as unknown as ChartOverlayProps;
  ProfileOverlayStore.getState().setzen("week", { bereich: "woche" });
  renderHook(() => VolumeProfile(chart));
  expect(need).toHaveBeenCalledWith(expect.anything(), { since: START - 2 * DAY });
});

test("a setting outside of its range is replaced by the default", () => {
  const { setzen, toggle } = ProfileOverlayStore.getState();
  setzen("a", { breitePct: 60, deckkraft: 0.05, zeigePoc: false });
  toggle("a");
  const entry = {
    ...sanitizeProfileOverlayConfig(null),
    breitePct: 30,
    deckkraft: 0.45,
    zeigePoc: false,
    enabled: true,
  };
  expect(ProfileOverlayStore.getState().byPanel.a).toEqual(entry);
});
