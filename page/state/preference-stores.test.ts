import { act, renderHook } from "@testing-library/react";
import { beforeEach, describe, expect, test, vi } from "vitest";
import { MAKER_ENTRY_DEFAULTS, MakerEntryStore } from "../trading/crypto/maker-store";
import { type TrancheState, updateTranchen } from "../trading/crypto/tranchen";
import { TranchenStore } from "../trading/crypto/tranchen-view-store";
import { BrokerNamesStore, connectionDisplayName } from "./accounts/broker-names-store";
import { SettingsStore } from "./settings-store";
import type { PersistedStore } from "./storage/create-store";
import { stateFrom } from "./test-host";
import { DARK_THEME, LIGHT_THEME } from "./theme/theme-palettes";
import { TradeSourceStore } from "./trade-route/trade-source-store";
import { ChartToolsStore, clampRightMargin } from "./workspace/chart-tools-store";
import { FavoritesStore } from "./workspace/favorites-store";
import { useLinkedSymbol, useLinkedTimeframe } from "./workspace/panel-links";
import { SymbolGroupStore } from "./workspace/symbol-groups-store";

const ALL = [
  BrokerNamesStore,
  ChartToolsStore,
  FavoritesStore,
  MakerEntryStore,
  SettingsStore,
  SymbolGroupStore,
  TradeSourceStore,
  TranchenStore,
];

beforeEach(() => {
  localStorage.clear();
  for (const store of ALL) store.rehydrate();
});

test("a stored record with only damaged fields loads with the default lists and objects", () => {
  for (const store of ALL) {
    const defaults = { ...store.getState() } as Record<string, unknown>;
    const damaged = Object.fromEntries(Object.keys(defaults).map((field) => [field, 5]));
    const loaded = stateFrom(store as PersistedStore<unknown>, damaged) as Record<string, unknown>;
    for (const [field, value] of Object.entries(defaults))
      if (typeof value === "object" && value !== null) expect(loaded[field], `${field}`).toEqual(value);
  }
});

test("a damaged entry is replaced by its default, or removed if it has none", () => {
  const defaults = SymbolGroupStore.getState();
  const groups = { groupSymbols: { blue: 5 }, groupTimeframes: { blue: 7 }, panelTimeframes: { a: { b: 1 }, c: "M5" } };
  const { groupSymbols, groupTimeframes, panelTimeframes } = stateFrom(SymbolGroupStore, groups);
  expect([groupSymbols, groupTimeframes]).toEqual([defaults.groupSymbols, defaults.groupTimeframes]);
  expect(panelTimeframes).toEqual({ c: "M5" });
  const tools = stateFrom(ChartToolsStore, { drawingTool: { a: 1 }, indicators: [5, null, {}, "ema-20"] });
  expect(tools).toMatchObject({ drawingTool: "none", indicators: ["ema-20"] });
  expect(stateFrom(SettingsStore, { density: { toString: 5 } }).density).toBe("large");
  expect(stateFrom(BrokerNamesStore, { names: { a: {}, b: "B" } }).names).toEqual({ b: "B" });
});

describe("settings", () => {
  test.each([
    [{ magnetSnapEnabled: false }, { magnetModus: "aus" }],
    [{ magnetModus: "toString" }, { magnetModus: "stark" }],
    [{ positionsSchildOrt: "oben" }, { positionsSchildOrt: "links" }],
    [
      { positionsSchildFelder: { gv: false } },
      { positionsSchildFelder: { menge: true, gv: false, hebel: true, einstieg: true } },
    ],
    [{ savedThemes: [null, { id: "t", name: "n", theme: DARK_THEME }] }, { savedThemes: [{ id: "t", name: "n" }] }],
  ])("%j loads as %j", (stored, expected) => expect(stateFrom(SettingsStore, stored)).toMatchObject(expected));

  test("a saved theme is a copy, so later changes don't affect it", () => {
    const { saveCustomTheme, setCustomThemeColor, resetCustomTheme, loadSavedTheme } = SettingsStore.getState();
    setCustomThemeColor("accent", "#123456");
    saveCustomTheme("one");
    saveCustomTheme("two");
    const [one, two] = SettingsStore.getState().savedThemes;
    expect(one?.id).not.toBe(two?.id);
    resetCustomTheme("light");
    expect(SettingsStore.getState().customTheme).toEqual(LIGHT_THEME);
    loadSavedTheme("missing");
    expect(SettingsStore.getState().theme).toBe("dark");
    loadSavedTheme(one?.id ?? "");
    expect(SettingsStore.getState()).toMatchObject({ theme: "custom", customTheme: { accent: "#123456" } });
    expect(DARK_THEME.accent).not.toBe("#123456");
  });

  test("custom colours can be restored after another palette has replaced them", () => {
    const { setCustomThemeColor, setCustomTheme, resetCustomTheme, loadSavedTheme } = SettingsStore.getState();
    setCustomThemeColor("accent", "#abcdef");
    for (const replace of [() => resetCustomTheme("dark"), () => setCustomTheme(LIGHT_THEME)]) {
      replace();
      loadSavedTheme(SettingsStore.getState().savedThemes.at(-1)?.id ?? "");
      expect(SettingsStore.getState().customTheme.accent).toBe("#abcdef");
    }
  });
});

describe("chart tools", () => {
  test.each([
    [500, 120],
    [-3, 0],
    ["7.6", 8],
    [" ", 12],
    [null, 12],
    [Number.NaN, 12],
  ])("a right margin of %s becomes %s bars", (value, bars) => expect(clampRightMargin(value)).toBe(bars));

  test("a drawing tool is switched off after a drawing, unless it is kept on, and when the user chooses it again", () => {
    const { setDrawingTool, zeichnenFertig, setZeichenModusBehalten } = ChartToolsStore.getState();
    const tool = () => ChartToolsStore.getState().drawingTool;
    setDrawingTool("fib");
    zeichnenFertig();
    expect(tool()).toBe("none");
    setZeichenModusBehalten(true);
    setDrawingTool("fib");
    zeichnenFertig();
    expect(tool()).toBe("fib");
    setDrawingTool("fib");
    expect(tool()).toBe("none");
  });
});

test("favourites that differ only in letter case are the same, and keep the case in which they were added", () => {
  const { add, remove, toggle } = FavoritesStore.getState();
  const before = FavoritesStore.getState();
  add(" btcusd ");
  add("two words");
  add("X".repeat(33));
  expect(FavoritesStore.getState()).toBe(before);
  toggle("eurusd");
  toggle("eurusd");
  remove("us30");
  expect(FavoritesStore.getState().symbols).toEqual(["XAUUSD", "BTCUSD", "USOIL", "eurusd"]);
});

test.each([
  [{ geduldSek: 5000 }, { geduldSek: 3600, geduldSekSchliessen: 60 }],
  [{ geduldSek: "90" }, { geduldSek: 90 }],
  [
    { abstandTicks: 0.4, minAbstandMs: 100 },
    { abstandTicks: 1, minAbstandMs: 500 },
  ],
  [
    { abstandTicks: "x", geduldSek: null },
    { abstandTicks: 1, geduldSek: 0 },
  ],
  [{ maxAbstandProzent: -3 }, { maxAbstandProzent: null }],
  [{ maxAbstandProzent: 80 }, { maxAbstandProzent: 50 }],
  [{ maxAbstandProzent: 2.75 }, { maxAbstandProzent: 2.75 }],
  [
    { nachAblauf: "ABBRECHEN", aktiv: "true" },
    { nachAblauf: "liegenlassen", aktiv: false },
  ],
])("the maker settings %j are corrected to %j", (patch, expected) => {
  MakerEntryStore.getState().setze(patch);
  expect(MakerEntryStore.getState().e).toEqual({ ...MAKER_ENTRY_DEFAULTS, ...expected });
});

test("an older maker record without a waiting time for closing uses the one for opening", () => {
  expect(stateFrom(MakerEntryStore, { e: { geduldSek: 30 } }).e.geduldSekSchliessen).toBe(30);
});

test("the list of additions to a position follows the position's size", () => {
  let state: TrancheState = { tranchen: [], letzteMenge: 0 };
  const sizesAfter = (size: number, price: number) => {
    state = updateTranchen(state, size, price, 1, () => "id");
    return [state.letzteMenge, ...state.tranchen.map((tranche) => tranche.menge)];
  };
  expect(sizesAfter(2, 90)).toEqual([2]);
  expect(sizesAfter(3, 100)).toEqual([3, 1]);
  expect(sizesAfter(2.5, 100)).toEqual([2.5, 0.5]);
  expect(sizesAfter(4, 0)).toEqual([4, 0.5]);
  expect(sizesAfter(5, 110)).toEqual([5, 0.5, 1]);
  expect(sizesAfter(3.75, 110)).toEqual([3.75, 0.25]);
  expect(sizesAfter(Number.NaN, 110)).toEqual([3.75, 0.25]);
  expect(sizesAfter(0, 110)).toEqual([0]);
});

test("a user's name for a connection is trimmed, and an empty name deletes it", () => {
  const { setName } = BrokerNamesStore.getState();
  setName("a", "  Depot ");
  const before = BrokerNamesStore.getState();
  setName("a", "Depot");
  setName("b", " ");
  expect(BrokerNamesStore.getState()).toBe(before);
  expect(connectionDisplayName(before.names, "a", "x")).toBe("Depot");
  expect(connectionDisplayName(before.names, null, "x")).toBe("x");
  setName("a", " ");
  expect(BrokerNamesStore.getState().names).toEqual({});
});

describe("linked panels", () => {
  test("new panels get a default group, and the user can step through all groups", () => {
    const { cyclePanelGroup, registerPanel, setGroupSymbol } = SymbolGroupStore.getState();
    expect(["new", "new", "new", "new", "new", "new"].map(cyclePanelGroup)).toEqual([
      "blue",
      "green",
      "red",
      "yellow",
      "none",
      "blue",
    ]);
    registerPanel("coach");
    registerPanel("chart-7");
    const before = SymbolGroupStore.getState();
    expect(before.panelGroups).toMatchObject({ coach: "none", "chart-7": "blue" });
    setGroupSymbol("none", "X");
    expect(SymbolGroupStore.getState()).toBe(before);
    expect(stateFrom(SymbolGroupStore, { groupSymbols: { blue: "DAX40" } }).groupSymbols).toMatchObject({
      blue: "DAX40",
      yellow: "NAS100",
    });
  });

  test("a timeframe chosen for one panel doesn't change the timeframe of its group", () => {
    const { result } = renderHook(() => useLinkedTimeframe("chart-main", "M1"));
    act(() => result.current.setTimeframe("M5"));
    expect(result.current).toMatchObject({ timeframe: "M5", eigenstaendig: true });
    expect(SymbolGroupStore.getState().groupTimeframes.blue).toBe("H1");
    act(() => result.current.folgeGruppe());
    expect(result.current).toMatchObject({ timeframe: "H1", eigenstaendig: false });
  });

  test("panels of one group share the symbol, and a panel without a group keeps its own after a restart", () => {
    const panels = renderHook(() => ["chart-main", "watchlist", "coach"].map((id) => useLinkedSymbol(id, "OWN")));
    const symbols = () => panels.result.current.map(({ symbol }) => symbol);
    act(() => panels.result.current[0]?.setSymbol("DAX40"));
    expect(symbols()).toEqual(["DAX40", "DAX40", "OWN"]);
    act(() => panels.result.current[2]?.setSymbol("UK100"));
    expect(symbols()).toEqual(["DAX40", "DAX40", "UK100"]);
    panels.unmount();
    SymbolGroupStore.rehydrate();
    const next = renderHook(() => useLinkedSymbol("coach", "OWN"));
    expect(next.result.current.symbol).toBe("UK100");
  });

  test("closing a panel deletes its trade settings, and listeners are called only for real changes", () => {
    const { setTradeHere, clearPanel, setViewSourceOverride } = TradeSourceStore.getState();
    setTradeHere("chart-2", true);
    setTradeHere("chart-2", false);
    expect(TradeSourceStore.getState().activeTradePanelId).toBe("chart-2");
    setViewSourceOverride("chart-2", "a");
    clearPanel("chart-2");
    expect(TradeSourceStore.getState()).toMatchObject({
      activeTradePanelId: null,
      viewSourceOverride: {},
      tradeHere: {},
    });
    const listener = vi.fn();
    const end = TradeSourceStore.subscribe(listener);
    clearPanel("chart-2");
    setViewSourceOverride("chart-2", null);
    end();
    expect(listener).not.toHaveBeenCalled();
  });
});
