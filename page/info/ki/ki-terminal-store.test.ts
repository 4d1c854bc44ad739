import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { AuthStore } from "../../state/server/auth-store";
import { formatSignedUsd, kiUnrealizedPnl } from "./ki-positions";
import { parseKiScanner } from "./ki-scanner";
import { EMPTY_KI_STAND, readKiStand } from "./ki-stand";
import { KiTerminalStore } from "./ki-terminal-store";

const fetch = vi.fn();
const answer = (data: unknown) => ({ status: 200, ok: true, data });
const store = () => KiTerminalStore.getState();
let stop = () => {};

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal("terminal", { api: { fetch } });
  fetch.mockReset().mockResolvedValue(answer({ aktiv: true, equity: 5, kurse: [], limits: null, scanner: {} }));
});
afterEach(() => {
  stop();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("the status is polled once, kept over a failure, and emptied when the trader rests", async () => {
  stop = store().start();
  store().start()();
  await vi.advanceTimersByTimeAsync(0);
  const shown = { ...EMPTY_KI_STAND, aktiv: true, equity: 5 };
  expect(store()).toMatchObject({ stand: shown, ladeFehler: false });
  fetch.mockResolvedValueOnce({ status: 500, ok: false });
  await vi.advanceTimersByTimeAsync(30_000);
  expect(store()).toMatchObject({ stand: shown, ladeFehler: true });
  fetch.mockResolvedValueOnce(answer({ aktiv: false, equity: 5 }));
  await vi.advanceTimersByTimeAsync(30_000);
  expect(store()).toMatchObject({ stand: EMPTY_KI_STAND, ladeFehler: false });
  expect(fetch).toHaveBeenCalledTimes(3);
});

test("without a network the status is said to be old", async () => {
  stop = store().start();
  await vi.advanceTimersByTimeAsync(0);
  const onLine = vi.spyOn(navigator, "onLine", "get").mockReturnValue(false);
  fetch.mockRejectedValueOnce(new Error("offline"));
  await vi.advanceTimersByTimeAsync(30_000);
  onLine.mockRestore();
  expect(store()).toMatchObject({ stand: { equity: 5 }, ladeFehler: true });
});

test("an answer that was asked for before the sign-out does not come back after it", async () => {
  let late = (_: unknown) => {};
  fetch.mockReturnValueOnce(new Promise((resolve) => (late = resolve)));
  const end = store().start();
  end();
  AuthStore.setState({ userId: "next" });
  stop = store().start();
  await vi.advanceTimersByTimeAsync(0);
  late(answer({ aktiv: true, equity: 99 }));
  await vi.advanceTimersByTimeAsync(0);
  expect(store().stand.equity).toBe(5);
  end();
  await vi.advanceTimersByTimeAsync(30_000);
  expect(fetch).toHaveBeenCalledTimes(3);
});

const candidate = {
  symbol: "BTCUSD",
  paar: "BTCUSDT",
  klasse: "krypto",
  score: 70,
  richtung: "long",
  rang: 1,
  handelbar: true,
};
const scanner = { modus: "aktiv", top: 3, minScore: 60, slot: null, kandidaten: [candidate] };

test.each([
  ["a whole one", {}, {}, true],
  ["an empty one without pair", {}, { paar: null, rang: null }, true],
  ["top 0", { top: 0 }, {}, false],
  ["top 11", { top: 11 }, {}, false],
  ["a repeated symbol", { kandidaten: [candidate, candidate] }, null, false],
  [
    "too many",
    { kandidaten: Array.from({ length: 201 }, (_, at) => ({ ...candidate, symbol: `C${at}USD`, paar: null })) },
    null,
    false,
  ],
  ["a symbol without USD", {}, { symbol: "BTC", paar: null }, false],
  ["another pair", {}, { paar: "BTCUSD" }, false],
  ["a score above 100", {}, { score: 101 }, false],
])("scanner: %s", (_, patch, candidatePatch, accepted) => {
  const kandidaten = candidatePatch ? { kandidaten: [{ ...candidate, ...candidatePatch }] } : {};
  const value = { ...scanner, ...kandidaten, ...patch };
  expect(parseKiScanner(value)).toEqual(accepted ? value : null);
});

test("scanner: an unknown class is named so, what else is sent is dropped", () => {
  const value = { ...scanner, more: 1, kandidaten: [{ ...candidate, klasse: "aktie", more: 1 }] };
  expect(parseKiScanner(value)).toEqual({ ...scanner, kandidaten: [{ ...candidate, klasse: "unbekannt" }] });
});

test("odd fields cost nothing but themselves", () => {
  const evil = { html: "<b>" };
  const position = { id: "1", symbol: "BTCUSD", richtung: "long", menge: "2", sl: 5, begruendung: evil };
  const stand = readKiStand({
    aktiv: true,
    konto: { modus: "live", symbole: "BTCUSD" },
    positionen: [null, { ...position, richtung: "up" }, { ...position, warum: { lage: evil, kennzahlen: [1] } }],
    entscheidungen: [1, { eintraege: evil }],
    kurse: { BTCUSD: { kurs: "5", alterSek: 1 }, ETHUSD: null },
  });
  expect(stand).toMatchObject({
    konto: { modus: "live", symbole: [] },
    positionen: [{ symbol: "BTCUSD", menge: null, sl: 5, begruendung: null, warum: { lage: null } }],
    entscheidungen: [{ eintraege: [] }],
    kurse: { BTCUSD: { alterSek: 1 } },
  });
  expect(stand.positionen).toHaveLength(1);
});

test("a position's result", () => {
  const short = { richtung: "short", entryPreis: 100, menge: 2 } as const;
  expect([kiUnrealizedPnl(short, 90), kiUnrealizedPnl(short, 0), kiUnrealizedPnl(short, undefined)]).toEqual([
    20,
    null,
    null,
  ]);
  expect([-3.456, 0, undefined].map(formatSignedUsd)).toEqual(["−3.46 USD", "+0.00 USD", "—"]);
});
