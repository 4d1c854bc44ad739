import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { powerOfTenth } from "../../../state/numbers";
import { t } from "../../../texts";
import { ProtokollStore } from "../../commands/protocol-store";
import { takeCloseIntent } from "./immediate-close";
import {
  isRecentAbortedClose,
  leaveAtOnce,
  makerMode,
  makerOutcome,
  makerRunKey,
  needsOrderCheck,
  noteRun,
  RunsStore,
  recordMakerFailure,
} from "./maker-runs";
import { formatOrderSize, isPostOnlyRejection, makerStep, makerTargetPrice } from "./maker-step";
import { failureText, textsOf } from "./run-errors";
import { MAKER_END_REASONS, type MakerRunOutcome, UNDELIVERED_STOP } from "./run-types";

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test.each([
  ["long", 100.07, 0.01, 1, 100.06],
  ["short", 100.07, 0.01, 1, 100.08],
  ["long", 100.07, 0.01, 3, 100.04],
  ["long", 10.3, 0.5, 1, 9.5],
  ["short", 10.3, 0.5, 1, 11],
  ["long", 0.00002, powerOfTenth(5), 1, 0.00001],
  ["long", 0.02, 10 ** -5, 2, 0.01998],
  ["long", 0.01, 0.01, 1, null],
  ["long", 0, 0.01, 1, null],
] as const)(
  "a %s order at the price %d with step %d and distance %d is placed at %s",
  (seite, price, tick, n, target) => {
    expect(makerTargetPrice(seite, price, tick, n)).toBe(target);
  },
);

test("price and time decide whether a run places, moves or gives up its order", () => {
  const state = {
    jetztMs: 10_000,
    startMs: 0,
    geduldSek: 60,
    maxAbstandProzent: 1,
    startPreis: 100,
    aktuellerPreis: 100,
    orderPreis: 99.9,
    seite: "long",
    tick: 0.1,
    letzteAnpassungMs: 0,
    minAbstandMs: 500,
  } as const;
  const kinds = [
    {},
    { orderPreis: null },
    { aktuellerPreis: 100.04 },
    { aktuellerPreis: 100.5 },
    { aktuellerPreis: 100.5, letzteAnpassungMs: 9600 },
    { aktuellerPreis: 101 },
    { aktuellerPreis: 101, maxAbstandProzent: null },
    { aktuellerPreis: 0, seite: "short" },
    { geduldSek: 10 },
    { geduldSek: 0, jetztMs: 1e9 },
  ].map((change) => makerStep({ ...state, ...change } as typeof state, 1).art);
  const WAIT = "warten";
  expect(kinds).toEqual([WAIT, "setzen", WAIT, "verschieben", WAIT, "aufgeben", "verschieben", WAIT, "aufgeben", WAIT]);
});

test("sizes have no exponent, and a post-only rejection is also found in the answer's data", () => {
  expect([0.1, 2, -1, 1e-7, 0.3 - 0.1].map(formatOrderSize)).toEqual(["0.1", "2", "0", "0.0000001", "0.2"]);
  const refusal = { status: 400, message: "HTTP 400", data: { message: "Order would immediately match" } };
  expect(isPostOnlyRejection(textsOf(refusal))).toBe(true);
});

const outcome: MakerRunOutcome = {
  art: "nicht_gefuellt",
  grund: "abbruch",
  orderOffen: false,
  schritte: 0,
  menge: "1",
  zeitMs: 1_000_000,
  aktion: "close",
};

test("a run that failed to start gets a notice, unless another run is active or an order may be in the market", () => {
  const key = makerRunKey("bitget", "BTCUSDT", "long");
  const ends = () => Object.values(RunsStore.getState().runs).flatMap(({ outcome }) => outcome ?? []);
  const progress = { orderPreis: 1, schritte: 0, restMenge: "1", startMs: 0, ort: "server", aktion: "open" } as const;
  noteRun("r1", { key, progress });
  recordMakerFailure(key, "refused", "open", "1");
  expect(RunsStore.getState().runs).toEqual({ r1: { key, progress } });
  expect(ProtokollStore.getState().eintraege[0]).toMatchObject({ wo: "bitget BTCUSDT long", text: "refused" });

  const unknown = { ...outcome, grund: "zustand_unbekannt" } as const;
  noteRun("r1", { key, outcome: unknown });
  recordMakerFailure(key, "refused", "close", "1");
  expect(ends()).toEqual([unknown]);

  noteRun("r1", { key, outcome });
  recordMakerFailure(key, "refused", "close", "1");
  expect(ends()).toMatchObject([{ art: "fehler", text: "refused" }]);
});

test("the rest of a stopped run is closed only if the stop was recent and no order may be left in the market", () => {
  const since = outcome.zeitMs - 1000;
  expect(isRecentAbortedClose(outcome, since)).toBe(true);
  expect(isRecentAbortedClose(outcome, undefined)).toBe(false);
  expect(isRecentAbortedClose(outcome, outcome.zeitMs - 121_000)).toBe(false);
  expect(isRecentAbortedClose({ ...outcome, aktion: "open" }, since)).toBe(false);
  expect(isRecentAbortedClose({ ...outcome, orderOffen: true }, since)).toBe(false);
  expect(needsOrderCheck(outcome)).toBe(false);
  expect(needsOrderCheck({ ...outcome, grund: "zustand_unbekannt" })).toBe(true);
  expect(needsOrderCheck({ ...outcome, art: "fehler", text: "stopp_nicht_zugestellt" })).toBe(true);
});

test("the rest of a stopped run is closed even if the computer's clock was set back meanwhile", () => {
  const key = makerRunKey("bitget", "BTCUSDT", "long");
  const progress = { orderPreis: 1, schritte: 0, restMenge: "1", startMs: 0, ort: "server", aktion: "close" } as const;
  noteRun("r1", { key, progress });
  leaveAtOnce(key);
  vi.setSystemTime(Date.now() - 5000);
  const stopped = makerOutcome({ art: "beendet", grund: "abbruch", orderOffen: false }, "1", 0, "close");
  expect(takeCloseIntent("r1", stopped)).toBe("close");
});

test("there is a text for every end of a run", () => {
  for (const reason of [...MAKER_END_REASONS, "fenster_zu"])
    expect(t(`maker.stEnde.${reason}`)).not.toContain("maker.stEnde");
  expect(failureText(t, UNDELIVERED_STOP)).toBe(t("maker.stEnde.storno_fehlgeschlagen"));
  expect(failureText(t, "Zu klein")).toBe("Zu klein");
});

test("settings and active runs decide whether a maker run places an order", () => {
  expect(makerMode({ aktiv: true, istMarkt: true, laeuft: true })).toBe("blockieren");
  expect(makerMode({ aktiv: true, istMarkt: false, laeuft: true })).toBe("normal");
  expect(makerMode({ aktiv: true, istMarkt: true, laeuft: false })).toBe("maker");
});
