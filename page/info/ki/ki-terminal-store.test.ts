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

test("the status is polled once, kept after a failed request, and emptied when the AI trader is switched off", async () => {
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

test("without a network, the status is marked as old", async () => {
  stop = store().start();
  await vi.advanceTimersByTimeAsync(0);
  const onLine = vi.spyOn(navigator, "onLine", "get").mockReturnValue(false);
  fetch.mockRejectedValueOnce(new Error("offline"));
  await vi.advanceTimersByTimeAsync(30_000);
  onLine.mockRestore();
  expect(store()).toMatchObject({ stand: { equity: 5 }, ladeFehler: true });
});

test("an answer to a request from before the sign-out is ignored", async () => {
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
  ["a complete result is accepted", {}, {}, true],
  ["a candidate without pair and rank is accepted", {}, { paar: null, rang: null }, true],
  ["top 0 is rejected", { top: 0 }, {}, false],
  ["top 11 is rejected", { top: 11 }, {}, false],
  ["a repeated symbol is rejected", { kandidaten: [candidate, candidate] }, null, false],
  [
    "more than 200 candidates are rejected",
    { kandidaten: Array.from({ length: 201 }, (_, at) => ({ ...candidate, symbol: `C${at}USD`, paar: null })) },
    null,
    false,
  ],
  ["a symbol without USD is rejected", {}, { symbol: "BTC", paar: null }, false],
  ["a pair that doesn't match the symbol is rejected", {}, { paar: "BTCUSD" }, false],
  ["a score above 100 is rejected", {}, { score: 101 }, false],
])("scanner: %s", (_, patch, candidatePatch, accepted) => {
  const kandidaten = candidatePatch ? { kandidaten: [{ ...candidate, ...candidatePatch }] } : {};
  const value = { ...scanner, ...kandidaten, ...patch };
  expect(parseKiScanner(value)).toEqual(accepted ? value : null);
});

test("scanner: an unknown asset class is marked as unknown, and unknown fields are dropped", () => {
  const value = { ...scanner, more: 1, kandidaten: [{ ...candidate, klasse: "aktie", more: 1 }] };
  expect(parseKiScanner(value)).toEqual({ ...scanner, kandidaten: [{ ...candidate, klasse: "unbekannt" }] });
});

test("invalid fields are dropped, and the rest of the status is kept", () => {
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

test("the profit of a position is calculated, or null without a price", () => {
  const short = { richtung: "short", entryPreis: 100, menge: 2 } as const;
  expect([kiUnrealizedPnl(short, 90), kiUnrealizedPnl(short, 0), kiUnrealizedPnl(short, undefined)]).toEqual([
    20,
    null,
    null,
  ]);
  expect([-3.456, 0, undefined].map(formatSignedUsd)).toEqual(["−3.46 USD", "+0.00 USD", "—"]);
});
