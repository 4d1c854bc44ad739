import { beforeEach, expect, test, vi } from "vitest";
import type { PersistedStore } from "../state/storage/create-store";
import { stateFrom } from "../state/test-host";
import { ChartPrefsStore } from "./chart-prefs-store";
import {
  ChartPositionsFilterStore,
  filterVisibleConnections,
  hiddenConnectionsForGroup,
} from "./positions-filter-store";

// Fill localStorage before the stores are created, because they read it at once.
vi.hoisted(() => {
  const state = { haOverlay: { a: { mode: "realLine" } }, jeGruppe: { red: { two: true } } };
  for (const key of ["brantel-chart-prefs-v1", "brantel-terminal-chart-positions-filter-v1"])
    localStorage.setItem(key, JSON.stringify({ state, version: 0 }));
});

const atStart = [ChartPrefsStore.getState().haOverlay, ChartPositionsFilterStore.getState().jeGruppe];

test("the stores have their stored values as soon as they are created", () => {
  expect(atStart).toEqual([{ a: { mode: "realLine", opacity: 0.35 } }, { red: { two: true } }]);
});

beforeEach(() => {
  for (const store of [ChartPrefsStore, ChartPositionsFilterStore]) stateFrom(store as PersistedStore<unknown>, null);
});

test("chart preferences: invalid stored entries are dropped", () => {
  const loaded = stateFrom(ChartPrefsStore, {
    byPanel: { a: "bars", b: "line" },
    haOverlay: { a: { mode: "realLine", opacity: 2 }, b: { mode: "off" }, c: null },
    futureBars: { a: 600, b: 120.5, c: 80, d: "90" },
  });
  expect(loaded).toMatchObject({ byPanel: { b: "line" }, futureBars: { c: 80 } });
  expect(loaded.haOverlay).toEqual({ a: { mode: "realLine", opacity: 0.35 } });
  expect(stateFrom(ChartPrefsStore, { byPanel: null, haOverlay: 5, futureBars: [] })).toMatchObject({
    byPanel: {},
    haOverlay: {},
    futureBars: {},
  });
});

test("chart preferences: chosen values are rounded and limited to the allowed range", () => {
  const { setFutureBars, setHaOverlayOpacity } = ChartPrefsStore.getState();
  setFutureBars("a", 600);
  setFutureBars("b", 120.5);
  setHaOverlayOpacity("a", 1.5);
  expect(ChartPrefsStore.getState()).toMatchObject({
    futureBars: { a: 500, b: 121 },
    haOverlay: { a: { mode: "none", opacity: 1 } },
  });
});

test("a link group uses the general filter until the user changes the group's own filter", () => {
  const filter = () => ChartPositionsFilterStore.getState();
  const shown = (group: "none" | "blue" | "red") =>
    filterVisibleConnections(["one", "two"], hiddenConnectionsForGroup(filter(), group), (id) => id);
  filter().setSichtbarGruppe("none", "one", false);
  expect([shown("none"), shown("blue")]).toEqual([["two"], ["two"]]);
  filter().setSichtbarGruppe("blue", "two", false);
  expect([shown("none"), shown("blue"), shown("red")]).toEqual([["two"], [], ["two"]]);
  filter().alleSichtbarGruppe("red");
  expect([shown("red"), shown("none")]).toEqual([["one", "two"], ["two"]]);
  const before = filter();
  filter().alleSichtbarGruppe("red");
  filter().setSichtbarGruppe("red", "one", true);
  expect(filter()).toBe(before);
  expect(
    stateFrom(ChartPositionsFilterStore, { versteckt: 5, jeGruppe: { blue: null, red: { one: true, two: 1 } } }),
  ).toMatchObject({ versteckt: {}, jeGruppe: { red: { one: true } } });
});
