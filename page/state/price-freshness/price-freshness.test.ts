import { expect, test, vi } from "vitest";
import type { Tick } from "../../../src/page-api/types";
import { type BridgeDataSnapshot, setBridgeDataEnabled } from "../accounts/bridge-data";
import { installHost, pushChannel, serverOf } from "../test-host";
import { ForeignClock, serverClock } from "../when";
import { followMarkets, isMarketClosed } from "./market-rests";
import { computePriceFreshness } from "./price-freshness";
import { freshnessTexts } from "./price-freshness-texts";

const NOW = Date.parse("2026-03-04T12:00:00Z");
const ago = (seconds: number) => new Date(NOW - seconds * 1000).toISOString();

const open = { symbol: "EURUSD", klasse: "terminal", zustand: "frisch", markt: "offen", alterS: 1 };
const still = { ...open, symbol: "XAUUSD", zustand: "still", alterS: 500 };
const closed = { ...open, symbol: "DAX40", zustand: "markt_zu", markt: "geschlossen", alterS: null };
const check = {
  version: 1,
  quelle: "bridge:frische",
  zustand: "frisch",
  alterS: 1,
  berechnetAt: ago(2),
  rosterAt: ago(30),
  grund: null,
  symbole: [open],
};
const entry = { connectionId: "c1", platform: "MT5", status: "connected" };

interface Case {
  check?: object;
  entry?: object;
  others?: object[];
  snapshot?: Partial<BridgeDataSnapshot>;
  symbol?: string;
  offline?: boolean;
}

function judge({ check: changes, entry: fields, others = [], snapshot, symbol, offline }: Case) {
  const connection = { ...entry, kursfrischeServer: { ...check, ...changes }, ...fields };
  const data = { connections: [connection, ...others] } as BridgeDataSnapshot["data"];
  const polled = { data, updatedAt: NOW - 1000, errorStreak: 0, ...snapshot };
  const { zustand, alterS, grund } = computePriceFreshness(polled, "c1", symbol, NOW, offline);
  return [zustand, alterS, grund];
}

const unconfirmed = (grund: string) => ["unbekannt", null, grund];

test.each<[string, Case, unknown[]]>([
  ["a confirmed price, which has aged since the check", { check: { alterS: 100 } }, ["frisch", 102, ""]],
  [
    "a price that was fresh at the check, but is too old now",
    { check: { alterS: 119 } },
    unconfirmed("neue_pruefung_noetig"),
  ],
  ["the last poll is too old", { snapshot: { updatedAt: NOW - 16_000 } }, unconfirmed("alter_stand")],
  ["the last poll failed", { snapshot: { errorStreak: 1 } }, unconfirmed("alter_stand")],
  ["no data has been polled yet", { snapshot: { updatedAt: 0, data: null } }, unconfirmed("alter_stand")],
  ["the computer is offline", { offline: true }, unconfirmed("alter_stand")],
  ["the server's check is too old", { check: { berechnetAt: ago(16) } }, unconfirmed("alter_stand")],
  [
    "the check's time isn't in UTC",
    { check: { berechnetAt: "2026-03-04T12:59:58+01:00" } },
    unconfirmed("alter_stand"),
  ],
  ["the computer's clock is a few seconds slow", { check: { berechnetAt: ago(-5) } }, ["frisch", 1, ""]],
  ["the check's time is far in the future", { check: { berechnetAt: ago(-60) } }, unconfirmed("alter_stand")],
  ["the symbol list is too old", { check: { rosterAt: ago(121) } }, unconfirmed("roster_unbekannt")],
  ["the symbol list was shortened", { check: { grund: "roster_gekuerzt" } }, unconfirmed("roster_unbekannt")],
  ["an unknown reason", { check: { grund: "neu" } }, unconfirmed("server_unbestaetigt")],
  ["an unknown format version", { check: { version: 2 } }, unconfirmed("kein_nachweis")],
  ["no check", { entry: { kursfrischeServer: undefined } }, unconfirmed("kein_nachweis")],
  [
    "an account that is listed twice",
    { others: [{ ...entry, connectionId: undefined, id: "c1" }] },
    unconfirmed("verbindung_unbekannt"),
  ],
  ["an account with two different ids", { entry: { id: "c2" } }, unconfirmed("verbindung_unbekannt")],
  ["a disconnected account", { entry: { status: "connecting" } }, unconfirmed("verbindung_unbekannt")],
  ["an exchange", { entry: { platform: "crypto" } }, unconfirmed("verbindung_unbekannt")],
  ['"fresh", but one price is outdated', { check: { symbole: [open, still] } }, unconfirmed("ungueltig")],
  ["one price is outdated", { check: { zustand: "still", alterS: 500, symbole: [open, still] } }, ["still", 502, ""]],
  [
    "one price is outdated, but not that of the requested symbol",
    { check: { zustand: "still", alterS: 500, symbole: [open, still] }, symbol: "EURUSD" },
    ["frisch", 3, ""],
  ],
  ["a symbol that the server didn't check", { symbol: "GBPUSD" }, unconfirmed("symbol_unbekannt")],
  ["the market is closed", { check: { zustand: "markt_zu", alterS: null, symbole: [closed] } }, ["markt_zu", null, ""]],
  [
    "only default symbols, which don't count",
    { check: { symbole: [{ ...open, klasse: "default" }] } },
    unconfirmed("ungueltig"),
  ],
  ["a symbol listed twice", { check: { symbole: [open, open] } }, unconfirmed("ungueltig")],
  ['"fresh", but without an age', { check: { alterS: null } }, unconfirmed("ungueltig")],
  [
    "the server calls the state unknown, but all its symbols are fresh",
    { check: { zustand: "unbekannt", alterS: null } },
    unconfirmed("server_unbestaetigt"),
  ],
])("the freshness of a price: %s", (_, given, expected) => {
  expect(judge(given)).toEqual(expected);
});

test.each([-60, -8, 8, 60])("a computer clock that is %i s off doesn't make a check look old", (off) => {
  vi.useFakeTimers({ now: NOW });
  const server = (seconds: number) => ago(seconds + off);
  serverClock.hear(NOW - off * 1000);
  expect(judge({ check: { berechnetAt: server(2), rosterAt: server(30) } })).toEqual([
    "frisch",
    expect.any(Number),
    "",
  ]);
  expect(judge({ check: { berechnetAt: server(26), rosterAt: server(30) } })).toEqual(unconfirmed("alter_stand"));
  Object.assign(serverClock, new ForeignClock());
  vi.useRealTimers();
});

test("the text for an outdated check says nothing about the prices", () => {
  const old = { zustand: "unbekannt", alterS: null, grund: "alter_stand", standS: 16 } as const;
  expect(freshnessTexts(old, false).kurz).toBe("Kursprüfung nicht aktuell");
  expect(freshnessTexts({ ...old, zustand: "still", alterS: 130.9, grund: "" }, true).detail).toMatch(/for 130 s,/);
});

test("a closed market counts as open while its price changes, but not after an empty price", async () => {
  vi.useFakeTimers({ now: NOW });
  const kursfrischeServer = { ...check, zustand: "markt_zu", alterS: null, symbole: [closed] };
  const { fetch } = serverOf({ "/api/bridge/data": () => ({ connections: [{ ...entry, kursfrischeServer }] }) });
  const ticks = pushChannel<Tick>();
  installHost({ api: { fetch }, bridge: { onTick: ticks.on } });
  setBridgeDataEnabled(true);
  const leave = followMarkets(() => {});
  await vi.advanceTimersByTimeAsync(0);
  const isClosedAfter = (price: number) => {
    ticks.send({ connection_id: "c1", symbol: "DAX40", bid: price, ask: price, time: null });
    return isMarketClosed("c1", "DAX40");
  };
  expect([0, 24_000, 0, 24_000, 24_001].map(isClosedAfter)).toEqual([true, true, true, true, false]);
  leave();
  setBridgeDataEnabled(false);
  vi.useRealTimers();
});
