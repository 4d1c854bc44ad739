import { act, renderHook } from "@testing-library/react";
import { beforeEach, describe, expect, test, vi } from "vitest";
import { ChartDesignStore, EMPTY_CHART_DESIGN, useEffectiveChartDesign } from "../chart/chart-design-store";
import type { PersistedStore } from "../state/storage/create-store";
import { stateFrom } from "../state/test-host";
import { findIndicatorDef, indicatorCatalogue } from "./catalogue";
import { IndicatorStore, NO_INSTANCES } from "./indicator-store";
import { LIQ_BLASEN_DEFAULTS, LiqBlasenStore } from "./overlays/liq-blasen-store";
import { POSITIONEN_DEFAULTS, PositionenStore } from "./overlays/positionen-store";
import { ZyklusStore } from "./overlays/switch-stores";
import { ZONES_DEFAULTS, ZonesStore } from "./overlays/zones-store";

// Write the stored records before the stores are created, as at a start of the page.
vi.hoisted(() => {
  for (const topic of ["indicators", "chart-design", "liq-blasen", "positionen", "zyklus", "zones"])
    localStorage.setItem(`brantel-${topic}-v1`, JSON.stringify({ state: { byPanel: { a: {} } }, version: 1 }));
});

const ALL = [IndicatorStore, ChartDesignStore, LiqBlasenStore, PositionenStore, ZyklusStore, ZonesStore];

const atStart = ALL.map((store) => store.getState().byPanel);

test("each store loads and repairs its stored record when it is created", () => {
  expect(atStart).toEqual([
    {},
    { a: {} },
    { a: LIQ_BLASEN_DEFAULTS },
    { a: POSITIONEN_DEFAULTS },
    { a: true },
    { a: ZONES_DEFAULTS },
  ]);
});

beforeEach(() => {
  for (const store of ALL) stateFrom(store as PersistedStore<unknown>, null);
});

test.each([null, 5, "text", [[]]])("if %j is stored instead of the panels, the store starts empty", (damaged) => {
  for (const store of ALL)
    expect(stateFrom(store as PersistedStore<unknown>, { byPanel: damaged, global: damaged })).toMatchObject({
      byPanel: {},
    });
  expect(ChartDesignStore.getState().global).toEqual({});
});

test("the definitions in the catalogue are consistent", () => {
  expect(new Set(indicatorCatalogue.map(({ id }) => id)).size).toBe(indicatorCatalogue.length);
  for (const { id, slots, params, fuellungen = [], beschriftet } of indicatorCatalogue) {
    const keys = slots.map(({ key }) => key);
    expect(new Set(keys).size, id).toBe(keys.length);
    for (const param of params) {
      if (param.type === "number") {
        expect(param.default, `${id}.${param.key}`).toBeGreaterThanOrEqual(param.min);
        expect(param.default, `${id}.${param.key}`).toBeLessThanOrEqual(param.max);
      } else if (param.type === "source") expect(param.options.map(({ value }) => value)).toContain(param.default);
    }
    const named = fuellungen.flatMap(({ oben, unten }) => [oben, unten]).filter((edge) => typeof edge === "string");
    if (typeof beschriftet === "object")
      named.push(...(beschriftet.slots ?? []), ...Object.keys(beschriftet.text ?? {}));
    expect(keys, id).toEqual(expect.arrayContaining(named));
  }
  expect(findIndicatorDef("SMA")).toBeUndefined();
});

describe("indicators on charts", () => {
  const store = () => IndicatorStore.getState();

  test("an invalid stored indicator is removed, and the others stay unchanged", () => {
    const rsi = { id: "rsi-1", defId: "rsi", params: { period: 9, later: 1 }, colors: {}, widths: {}, versteckt: true };
    const stored = { a: [rsi, { ...rsi, defId: "gone" }, { ...rsi, colors: null }, null], b: "text" };
    for (const version of [0, 1])
      expect(stateFrom(IndicatorStore, { byPanel: stored }, version).byPanel).toEqual({ a: [rsi] });
  });

  test("a stored number outside of its parameter's range is limited to the range", () => {
    const ichimoku = {
      id: "i",
      defId: "ichimoku",
      params: { displacement: 1e9, kijunPeriod: -1 },
      colors: {},
      widths: {},
    };
    const [loaded] = stateFrom(IndicatorStore, { byPanel: { a: [ichimoku] } }).get("a");
    expect(loaded?.params).toEqual({ displacement: 200, kijunPeriod: 2 });
  });

  test("a change of one indicator affects neither the panel's other indicators nor other panels", () => {
    const [one, two] = [store().add("a", "sma") ?? "", store().add("a", "sma") ?? ""];
    store().add("b", "obv");
    const untouched = store().get("b");
    expect(one).not.toBe(two);
    store().update("a", one, { params: { period: 50 }, colors: { sma: "#fff" } });
    store().toggleVersteckt("a", two);
    expect(store().get("a")).toMatchObject([
      { params: { period: 50, source: "close" }, colors: { sma: "#fff" }, widths: { sma: 2 } },
      { params: { period: 20 }, versteckt: true },
    ]);
    store().remove("a", one);
    expect(store().get("a")).toHaveLength(1);
    store().clearPanel("a");
    expect(store().get("a")).toBe(NO_INSTANCES);
    expect(store().get("b")).toBe(untouched);
  });

  test("adding an unknown indicator or updating a missing one changes nothing", () => {
    const before = store();
    expect(store().add("a", "SMA")).toBeNull();
    store().update("a", "gone", { params: {} });
    expect(store()).toBe(before);
  });
});

describe("chart design", () => {
  const design = () => ChartDesignStore.getState();
  const show = (panelId: string) => renderHook(() => useEffectiveChartDesign(panelId)).result;

  test("a panel shows its preview, otherwise its own design on top of the global one", () => {
    const [a, b] = [show("a"), show("b")];
    expect(a.current).toBe(EMPTY_CHART_DESIGN);
    act(() => {
      design().apply("b", { bull: "#0f0" }, "this");
      design().apply("a", { bull: "#00f", bear: "#f00" }, "global");
    });
    expect([a.current, b.current]).toEqual([
      { bull: "#00f", bear: "#f00" },
      { bull: "#0f0", bear: "#f00" },
    ]);
    act(() => design().setVorschau("a", {}));
    expect(a.current).toEqual({});
    act(() => design().setVorschau("a", null));
    expect(a.current).toEqual({ bull: "#00f", bear: "#f00" });
    act(() => design().reset("a", "global"));
    expect([a.current, b.current]).toEqual([{}, {}]);
  });

  test("'all' changes every open chart, also after settings from the server were loaded", () => {
    design().registerPanel("a");
    design().registerPanel("b");
    stateFrom(ChartDesignStore, { global: { bear: "#f00" }, byPanel: { closed: { bull: "#0f0" }, broken: 5 } });
    design().apply("a", { bull: "#00f" }, "all");
    expect(design()).toMatchObject({ global: { bear: "#f00" }, byPanel: { a: { bull: "#00f" }, b: { bull: "#00f" } } });
    design().reset("a", "all");
    expect(design().byPanel).toEqual({ closed: { bull: "#0f0" } });
    design().unregisterPanel("a");
    design().unregisterPanel("b");
  });
});

describe("overlays", () => {
  test.each([
    ["setMaxZones", 0, { maxZones: 1 }],
    ["setMaxZones", 25.6, { maxZones: 20 }],
    ["setMaxZones", "5", { maxZones: 8 }],
    ["setStaerkste", 2.5, { staerkste: 3 }],
    ["setStaerkste", null, { staerkste: 2 }],
    ["setMinNotionalUsd", 0, { minNotionalUsd: null }],
    ["setGenaueLinie", "yes", { genaueLinie: false }],
    ["setBuch", "spot", { buch: "spot" }],
    ["setSource", "x", { source: "book" }],
  ] as const)("zones: %s(%j)", (setter, value, expected) => {
    ZonesStore.getState()[setter]("a", value);
    expect(ZonesStore.getState().byPanel.a).toEqual({ ...ZONES_DEFAULTS, ...expected });
  });

  test("invalid fields of stored entries are replaced by valid ones", () => {
    expect(
      stateFrom(ZonesStore, { byPanel: { a: null, b: { enabled: 1, genaueLinie: "x", maxZones: 99 } } }).byPanel,
    ).toEqual({
      a: ZONES_DEFAULTS,
      b: { ...ZONES_DEFAULTS, enabled: true, maxZones: 20 },
    });
    const stored = { a: { echt: false, geschaetzt: false, hebel: [10, 100, 25], filter: "retail" } };
    expect(stateFrom(PositionenStore, { byPanel: stored }).byPanel).toMatchObject({
      a: { echt: true, geschaetzt: false, hebel: [25, 100], filter: "gross" },
    });
  });

  test("large positions: the last leverage and the last kind can't be switched off", () => {
    const { toggleHebel, setArt, setFilter } = PositionenStore.getState();
    const entry = () => PositionenStore.getState().byPanel.a;
    const leverages = [100, 50, 75, 25].map((leverage) => {
      toggleHebel("a", leverage);
      return entry()?.hebel;
    });
    expect(leverages).toEqual([[50], [50], [50], [25, 50]]);
    setArt("a", "geschaetzt", false);
    setArt("a", "echt", false);
    expect(entry()).toMatchObject({ echt: true, geschaetzt: false });
    setFilter("a", 0);
    expect(entry()?.filter).toBe(0);
    setFilter("a", -1);
    expect(entry()?.filter).toBe("gross");
  });

  test("the first toggle switches an overlay on", () => {
    for (const store of [ZyklusStore, LiqBlasenStore]) store.getState().toggle("a");
    expect([ZyklusStore.getState().byPanel.a, LiqBlasenStore.getState().byPanel.a]).toEqual([
      true,
      { enabled: true, minUsd: 0 },
    ]);
  });
});
