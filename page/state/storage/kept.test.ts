import { beforeEach, expect, test, vi } from "vitest";
import type { PersistedStore, PersistOptions } from "./create-store";
import { flushPersistedStores } from "./create-store";
import type { KEPT, KeptKey } from "./kept";

interface Made {
  store: PersistedStore<object>;
  options: PersistOptions<object>;
}

const made = vi.hoisted(() => new Map<string, unknown>()) as Map<string, Made>;
vi.mock("./create-store", async (original) => {
  const real = await original<typeof import("./create-store")>();
  const createPersistedStore: typeof real.createPersistedStore = (options, init) => {
    const store = real.createPersistedStore(options, init);
    made.set(options.key, { store, options } as unknown as Made);
    return store;
  };
  return { ...real, createPersistedStore };
});

type Sample = string | { of: () => Promise<unknown>; state: object };

const drawing = { id: "d", panelId: "p", symbol: "XAUUSD", type: "horizontal", points: [{ time: 1, price: 2 }] };
const size = { pricePrecision: 1, quantityPrecision: 2, minTradeAmount: 1, minTradeUsdt: 5, sizeStep: 0.01 };
const sent = { account: "mt5-1", action: "open", symbol: "X", side: "buy", size: 1, before: null };
const request = { symbol: "BTCUSDT", exchange: "okx" };
const zones = { source: "liq", minNotionalUsd: 5, style: "lines", maxZones: 3, buch: "spot", staerkste: 1 };

/** For each row, an example of what a user may have stored: a string, or the stored part of a store's state. */
const SAMPLES: Record<keyof typeof KEPT, Sample> = {
  "brantel-terminal-settings-v1": {
    of: () => import("../settings-store"),
    state: { theme: "light", density: "normal", hotkeys: { a: "b" }, leverageAckDismissed: { "u|x": 1 } },
  },
  "brantel-symbol-groups-v1": {
    of: () => import("../workspace/symbol-groups-store"),
    state: { groupSymbols: { blue: "AAA" }, panelSymbols: { p: "X" }, panelTimeframes: { p: "M5" } },
  },
  "brantel-chart-tools-v1": {
    of: () => import("../workspace/chart-tools-store"),
    state: { indicators: ["ema-20"], randRechts: 30, zeichenModusBehalten: true },
  },
  "brantel-chart-prefs-v1": {
    of: () => import("../../chart/chart-prefs-store"),
    state: { byPanel: { p: "line" }, haOverlay: { p: { mode: "realLine", opacity: 0.5 } }, futureBars: { p: 100 } },
  },
  "brantel-chart-design-v1": {
    of: () => import("../../chart/chart-design-store"),
    state: { global: { showGrid: false }, byPanel: { p: { bull: "#fff" } } },
  },
  "brantel-indicators-v1": {
    of: () => import("../../indicators/indicator-store"),
    state: { byPanel: { p: [{ id: "i", defId: "rsi", params: { length: 9 }, colors: {}, widths: {} }] } },
  },
  "brantel-zones-v1": {
    of: () => import("../../indicators/overlays/zones-store"),
    state: { byPanel: { p: { enabled: true, ...zones, genaueLinie: false, standfest: false } } },
  },
  "brantel-footprint-v1": {
    of: () => import("../../analytics/footprint/footprint-store"),
    state: { byPanel: { p: { enabled: true, bucketsPerCandle: 10, showNumbers: false, imbalanceRatio: 5 } } },
  },
  "brantel-profil-overlay-v1": {
    of: () => import("../../indicators/profiles/profile-store"),
    state: { byPanel: { p: { enabled: true, bereich: "tag", breitePct: 40, deckkraft: 0.6, seite: "links" } } },
  },
  "brantel-positionen-v1": {
    of: () => import("../../indicators/overlays/positionen-store"),
    state: { byPanel: { p: { enabled: true, filter: 5_000_000, hebel: [25], echt: false, geschaetzt: true } } },
  },
  "brantel-liq-blasen-v1": {
    of: () => import("../../indicators/overlays/liq-blasen-store"),
    state: { byPanel: { p: { enabled: true, minUsd: 10_000 } } },
  },
  "brantel-zyklus-v1": { of: () => import("../../indicators/overlays/switch-stores"), state: { byPanel: { p: true } } },
  "brantel-druck-kerzen-v1": {
    of: () => import("../../indicators/overlays/switch-stores"),
    state: { byPanel: { p: true } },
  },
  "brantel-orderflow-v1": {
    of: () => import("../../analytics/source/orderflow-store"),
    state: { marketType: "spot", unit: "coin" },
  },
  "brantel-order-size-units-v1": {
    of: () => import("../../trading/crypto/size-units"),
    state: { units: { "crypto-okx": "coin" } },
  },
  "brantel-chart-handel-v1": {
    of: () => import("../../trading/chart-trading/prefs-store"),
    state: { e: { leiste: false, fragen: true } },
  },
  "kestrova-maker-einstieg-v1": {
    of: () => import("../../trading/crypto/maker-store"),
    state: { e: { aktiv: true, geduldSek: 99 } },
  },
  "kestrova-tranchen-v1": {
    of: () => import("../../trading/crypto/tranchen-view-store"),
    state: { aktiv: true, staende: { k: { tranchen: [{ id: "t", menge: 1, preis: 2, zeit: 3 }], letzteMenge: 1 } } },
  },
  "brantel-fensterposition-v1": '{"layouts":{"x":1,"y":2}}',
  "kestrova-kalenderbanner-mini": "1",
  "brantel-drawings-v2": {
    of: () => import("../../chart/drawings/drawings-store"),
    state: { drawings: [{ ...drawing, color: "#fff", createdAt: 1 }] },
  },
  "brantel-favorites-v1": { of: () => import("../workspace/favorites-store"), state: { symbols: ["AAA", "BBB"] } },
  "brantel-alerts-v1": {
    of: () => import("../../chart/alerts/alerts-store"),
    state: { alerts: [{ id: "a", symbol: "XAUUSD", price: 1, direction: "above", active: true, createdAt: 1 }] },
  },
  "brantel-terminal-workspace-v1": {
    of: () => import("../workspace/workspace-store"),
    state: { currentName: "Mein", currentConfig: { layoutName: "custom", dockModel: { grid: 1 } } },
  },
  "brantel-saved-layouts-v1": {
    of: () => import("../../frame/workspace/saved-layouts-store"),
    state: { layouts: [{ id: "l", name: "n", createdAt: 1, dockModel: { a: 1 }, includesSymbols: false }] },
  },
  "brantel-trade-wahl-v1": '{"trade":{"XAUUSD":"mt5-1"}}',
  "brantel-trade-source-v1": {
    of: () => import("../trade-route/trade-source-store"),
    state: { viewSourceOverride: { p: "mt5-1" }, tradeHere: { p: true }, activeTradePanelId: "p" },
  },
  "brantel-account-clocks-v1": {
    of: () => import("../accounts/account-clock"),
    state: { ahead: { "mt5-1": "europe", "mt5-2": 3600 }, ofDeals: { "mt5-1": true } },
  },
  "brantel-broker-names-v1": {
    of: () => import("../accounts/broker-names-store"),
    state: { names: { "mt5-1": "Mine", "crypto-okx": "Savings" } },
  },
  "brantel-broker-aufgeloest-v1": '["mt5-1"]',
  "brantel-terminal-chart-positions-filter-v1": {
    of: () => import("../../chart/positions-filter-store"),
    state: { versteckt: { "mt5-1": true }, jeGruppe: { blue: { "mt5-1": true } } },
  },
  "brantel-pair-rules-v1": {
    of: () => import("../../trading/crypto/pair/kept-rules"),
    state: { rules: { "okx|futures|BTCUSDT": size } },
  },
  "brantel-terminal-dismissed-news-events": '["1:soon"]',
  "brantel-terminal-news-display-count": "all",
  "brantel.chartorder.menge.": "100",
  "cryptoTrade.markt:": "futures",
  "tpsl-unclear:": '{"key":"k"}',
  "terminal.user-mark.": '{"base":[]}',
  "terminal.user-mark.account-names": {
    of: () => import("../accounts/account-name"),
    state: { names: { "mt5-1": "Nordwind" } },
  },
  "terminal.user-mark.accounts": {
    of: () => import("../accounts/identity"),
    state: { accounts: { "mt5-1": { former: 1, since: 2, marks: { "pushed currency": "eur" } } } },
  },
  "terminal.user-mark.open-commands": {
    of: () => import("../../trading/metatrader/sending/open-commands"),
    state: { commands: { k: { sent, name: "n", panelId: "p", at: 1, others: 0 } } },
  },
  "terminal.user-mark.open-exchange-commands": {
    of: () => import("../../trading/crypto/sending/exchange-follow-up"),
    state: { commands: { k: { command: { kind: "order", request }, panelId: "p", at: 1 } } },
  },
  "terminal.user-mark.open-maker-runs": {
    of: () => import("../../trading/crypto/maker/open-runs"),
    state: { runs: { k: { key: "k", aktion: "open", menge: "1", startMs: 1, schritte: 0 } } },
  },
  "terminal.user-mark.placed-orders": {
    of: () => import("../../trading/crypto/orders/placed-orders"),
    state: { orders: { "okx|7": "trade-spot-k" } },
  },
  "brantel-broker-wahl-v1": '{"anna":{"preferredBrokerId":"mt5-1"}}',
  "brantel-terminal-dismissed-update-versions": '["1.2.3"]',
  "terminal.whale-confirmations": {
    of: () => import("../../info/whale/alarm/confirmation-desk"),
    state: { commands: { k: { nonce: "n", ablauf_ts: "t", isDone: true } } },
  },
  "wal.chart.anzeige": "alle",
  "terminal.heatmap.": "classic",
  "terminal.liqmap.source": "bitget",
  "terminal.liq.view": "karte",
  "terminal.storage-owner": "anna",
  "terminal.new-session": "",
  "terminal.aside.": "",
};

const ROWS = Object.entries(SAMPLES) as [keyof typeof KEPT, Sample][];
/** A row that ends in a dot or colon stands for many keys, so add a suffix to get one of them. */
const keyOf = (row: string) => (/[.:]$/.test(row) ? `${row}x` : row) as KeptKey;

/** Loads all modules again, as a new start of the program does. */
async function startPage() {
  vi.resetModules();
  made.clear();
  for (const [, sample] of ROWS) if (typeof sample !== "string") await sample.of();
  return {
    ...(await import("./kept")),
    ...(await import("./user-storage")),
    ...(await import("../sync/settings-bag")),
  };
}

function leaveSamples(): void {
  for (const [row, sample] of ROWS) {
    const version = made.get(row)?.options.version ?? 0;
    const text = typeof sample === "string" ? sample : JSON.stringify({ state: sample.state, version });
    localStorage.setItem(keyOf(row), text);
  }
}

const stored = () => ROWS.map(([row]) => [row, localStorage.getItem(keyOf(row))]);

beforeEach(async () => {
  localStorage.clear();
  await startPage();
  leaveSamples();
});

test("after a restart, every store has its stored values", async () => {
  const errors = vi.spyOn(console, "error");
  await startPage();
  expect(errors).not.toHaveBeenCalled();
  for (const [row, sample] of ROWS)
    if (typeof sample !== "string") expect(made.get(row)?.store.getState(), row).toMatchObject(sample.state);
});

test("a damaged value in storage affects no other field of its store", () => {
  const odd = [null, 5, "text", {}, [], true];
  for (const [row, sample] of ROWS) {
    const { store, options } = made.get(row) ?? {};
    if (!store || !options || typeof sample === "string") continue;
    for (const path of pathsIn(sample.state)) {
      for (const value of odd) {
        const state = structuredClone(sample.state) as Record<string, unknown>;
        const [last = "", ...way] = path.toReversed();
        const place = way.reduceRight((at, step) => at[step] as Record<string, unknown>, state);
        place[last] = value;
        localStorage.setItem(row, JSON.stringify({ state, version: options.version }));
        store.rehydrate();
        const { [path[0] as keyof typeof sample.state]: _, ...others } = sample.state;
        expect(store.getState(), `${row}: ${path.join(".")} is ${JSON.stringify(value)}`).toMatchObject(others);
      }
    }
  }
});

function pathsIn(value: unknown): string[][] {
  if (typeof value !== "object" || value === null) return [];
  return Object.entries(value).flatMap(([key, inner]) => [[key], ...pathsIn(inner).map((path) => [key, ...path])]);
}

test("fields that only a later version knows survive a change made here, also in the data for the server", async () => {
  const { joinSettings, travels } = await startPage();
  for (const [row, sample] of ROWS) {
    const { store, options } = made.get(row) ?? {};
    if (!store || typeof sample === "string") continue;
    const former = JSON.stringify({ state: withLater(sample.state), version: options?.version ?? 0 });
    localStorage.setItem(row, former);
    store.rehydrate();
    const [field = ""] = Object.keys(sample.state);
    store.setState({ [field]: withAdded(store.getState()[field as never]) });
    flushPersistedStores();
    const text = localStorage.getItem(row) ?? "";
    expect(text, row).toContain('"added"');
    const sent = travels(row) ? joinSettings({ [row]: former }, { [row]: text }, { [row]: former })[row] : text;
    expect(count(sent), row).toBeGreaterThanOrEqual(count(former));
  }
});

const count = (text = "") => text.split('"later"').length - 1;

/** Adds a field to each record and an entry to each list of records with ids, as a later version might do. */
function withLater(value: unknown): unknown {
  if (Array.isArray(value)) {
    const entries = value.map(withLater);
    return value[0]?.id ? [...entries, { id: "later" }] : entries;
  }
  if (typeof value !== "object" || value === null) return value;
  return { ...Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, withLater(inner)])), later: 5 };
}

function withAdded(value: unknown): unknown {
  if (Array.isArray(value)) return [...value, typeof value[0] === "object" ? { ...value[0], id: "added" } : "added"];
  return typeof value === "object" && value !== null ? { ...value, added: Object.values(value)[0] } : "added";
}

test("ids of MetaTrader accounts aren't synced, because another computer uses the same ids for other accounts", async () => {
  const { collectSyncedSettings, travels } = await startPage();
  expect(JSON.stringify(collectSyncedSettings())).not.toContain("mt5-");
  expect(travels("brantel-of-a-later-version-v1")).toBe(true);
});

test("a new user sees no data of the previous user, who has all data again after the next sign-in", async () => {
  const { handStorageTo, belongsToUser } = await startPage();
  const before = stored();
  handStorageTo("bert");
  for (const [row, text] of stored()) if (belongsToUser(String(row))) expect(text, String(row)).toBeNull();
  for (const { store } of made.values()) expect(JSON.stringify(store.getState())).not.toMatch(/Savings|"Mein"/);
  handStorageTo("anna");
  expect(stored()).toEqual(before);
});

test.each([
  ["before there were owners", null],
  ["while the server didn't name the user", ""],
])("data that was stored %s belongs to the user whom the server names first", async (_, owner) => {
  if (owner === null) localStorage.removeItem("terminal.storage-owner");
  else localStorage.setItem("terminal.storage-owner", owner);
  const { handStorageTo } = await startPage();
  const before = stored();
  handStorageTo("anna@kestrova.test");
  const after = before.map(([row, text]) => [row, row === "terminal.storage-owner" ? "anna@kestrova.test" : text]);
  expect(stored()).toEqual(after);
  handStorageTo("bert");
  handStorageTo("anna@kestrova.test");
  expect(stored()).toEqual(after);
});
