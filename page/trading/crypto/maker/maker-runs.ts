import type { CryptoPosition } from "../../../state/server/crypto-types";
import { createStore } from "../../../state/storage/create-store";
import { logProtokoll } from "../../commands/protocol-store";
import { makerOrderSide } from "./maker-step";
import type { MakerAction, MakerEndReason, MakerFinalReport, MakerPlace, MakerSide } from "./run-types";

export interface MakerRunProgress {
  orderPreis: number | null;
  /** How far from the market its order has lain in all. */
  fernster?: number;
  /** How often the order was moved. */
  schritte: number;
  restMenge: string;
  startMs: number;
  ort: MakerPlace;
  aktion: MakerAction;
}

export interface MakerRunOutcome {
  art: "gefuellt" | "teilgefuellt" | "fehler" | "nicht_gefuellt";
  grund: MakerEndReason | "gefuellt";
  orderOffen: boolean;
  schritte: number;
  /** What was still open when the run last told of itself. */
  menge: string;
  /** What the run was to fill, where that is another amount. */
  auftrag?: string;
  zeitMs: number;
  aktion: MakerAction;
  gefuellt?: string;
  rest?: string;
  text?: string;
  /** When the position that it was to close was opened: a later one of the same side isn't meant. */
  cTime?: CryptoPosition["cTime"];
}

type ByRun<T> = Readonly<Record<string, T>>;

interface MakerRunState {
  /** When the key was reserved, until the run's outcome. */
  belegt: ByRun<number>;
  /** Of the run's order in the market. */
  preise: ByRun<number | null>;
  fortschritt: ByRun<MakerRunProgress>;
  /** Until the user has dismissed it. */
  ausgang: ByRun<MakerRunOutcome>;
  /** To be called right before a run starts, never before a question to the user. */
  reservieren(key: string): boolean;
  meldePreis(key: string, preis: number | null): void;
  meldeFortschritt(key: string, progress: MakerRunProgress): void;
  meldeAusgang(key: string, outcome: MakerRunOutcome): void;
  ausgangWeg(key: string): void;
  freigeben(key: string): void;
  /** Newest first. */
  offeneAusgaenge(): (MakerRunOutcome & { key: string })[];
  laeuft(key: string): boolean;
}

/** A start that died before it told anything must not hold its key for good. */
const STALE_AFTER_MS = 10_000;

/** Those whose notice the user has taken away himself. */
export const readOutcomes = new WeakSet<MakerRunOutcome>();

/** The maker runs of the whole page: one at a time for each side of a pair, whatever view it was started from. */
export const MakerRunStore = createStore<MakerRunState>((set, get) => ({
  belegt: {},
  preise: {},
  fortschritt: {},
  ausgang: {},
  reservieren: (key) => {
    const { belegt, fortschritt, ausgang } = get();
    const since = belegt[key];
    const isFresh = since !== undefined && Math.abs(Date.now() - since) < STALE_AFTER_MS;
    if (!key || (since !== undefined && (fortschritt[key] || isFresh))) return false;
    set({ belegt: { ...belegt, [key]: Date.now() }, ausgang: without(ausgang, key) });
    return true;
  },
  meldePreis: (key, preis) =>
    set((state) => (state.preise[key] === preis ? state : { preise: { ...state.preise, [key]: preis } })),
  meldeFortschritt: (key, progress) =>
    set((state) =>
      saysTheSame(state.fortschritt[key], progress)
        ? state
        : { fortschritt: { ...state.fortschritt, [key]: goneOn(key, state.fortschritt[key], progress) } },
    ),
  meldeAusgang: (key, outcome) =>
    set((state) => ({ ...withoutRun(state, key), ausgang: { ...state.ausgang, [key]: outcome } })),
  ausgangWeg: (key) =>
    set((state) => {
      const outcome = state.ausgang[key];
      if (!outcome) return state;
      readOutcomes.add(outcome);
      return { ausgang: without(state.ausgang, key) };
    }),
  freigeben: (key) => set((state) => withoutRun(state, key)),
  offeneAusgaenge: () =>
    Object.entries(get().ausgang)
      .map(([key, outcome]) => ({ ...outcome, key }))
      .sort((a, b) => b.zeitMs - a.zeitMs),
  laeuft: (key) => get().belegt[key] !== undefined,
}));

/** By run key: how to stop the run. */
export const makerRunStoppers = new Map<string, () => void>();

/** By run key: when the user said that all is to be closed at the market price, whatever a run there does. */
export const immediateCloseIntents = new Map<string, number>();

/** By run: when it last told where it stands, by the steady clock. Kept apart: views must not render at every sign of life. */
export const heardOfRun = new Map<string, number>();

export function stopMakerRun(key: string): void {
  try {
    makerRunStoppers.get(key)?.();
  } catch (error) {
    console.warn("[maker] stop failed:", error);
  }
}

export const makerRunKey = (exchange: string, symbol: string, seite: MakerSide): string =>
  `${exchange}|${symbol}|${seite}`;

export function parseMakerRunKey(key: string): { exchange: string; symbol: string; seite: MakerSide } | null {
  const [exchange = "", symbol = "", seite, ...more] = key.split("|");
  return (seite === "long" || seite === "short") && more.length === 0 ? { exchange, symbol, seite } : null;
}

/** How the action protocol names the run. */
export const protocolPlaceOf = (key: string): string => key.replaceAll("|", " ");

/** Whether an order goes the maker's way. */
export function makerMode(order: {
  aktiv: boolean;
  istMarkt: boolean;
  laeuft: boolean;
}): "normal" | "blockieren" | "maker" {
  if (!order.aktiv || !order.istMarkt) return "normal";
  return order.laeuft ? "blockieren" : "maker";
}

export function makerOutcome(
  report: MakerFinalReport,
  menge: string,
  schritte: number,
  aktion: MakerAction,
  cTime?: CryptoPosition["cTime"],
): MakerRunOutcome {
  const common = { menge, aktion, cTime, zeitMs: Date.now() };
  switch (report.art) {
    case "gefuellt":
      return { ...common, art: "gefuellt", grund: "gefuellt", orderOffen: false, schritte: report.anpassungen };
    case "teilgefuellt": {
      const { art, grund, orderOffen, anpassungen, gefuellt, rest, text } = report;
      return { ...common, art, grund, orderOffen, schritte: anpassungen, gefuellt, rest, ...(text && { text }) };
    }
    case "fehler":
      return { ...common, art: "fehler", grund: "fehler", orderOffen: false, schritte, text: report.text };
    case "beendet":
      return { ...common, art: "nicht_gefuellt", grund: report.grund, orderOffen: report.orderOffen, schritte };
  }
}

/**
 * For a run that was refused before it started: told like a run's outcome, unless one runs there, or an earlier one may have
 * left an order that the user must still hear of.
 */
export function recordMakerFailure(
  key: string,
  text: string,
  aktion: MakerAction,
  menge: string,
  cTime?: CryptoPosition["cTime"],
): void {
  if (!key) return;
  logProtokoll("fehler", protocolPlaceOf(key), text, { menge });
  const { belegt, fortschritt, ausgang, meldeAusgang } = MakerRunStore.getState();
  const last = ausgang[key];
  if (belegt[key] !== undefined || fortschritt[key] || (last && needsOrderCheck(last))) return;
  meldeAusgang(key, makerOutcome({ art: "fehler", text }, menge, 0, aktion, cTime));
}

export const UNDELIVERED_STOP = "stopp_nicht_zugestellt";

/** Something may still be in the market: the user must look, and nothing may be closed by itself. */
export const needsOrderCheck = ({ art, grund, orderOffen, text }: MakerRunOutcome): boolean =>
  orderOffen || grund === "zustand_unbekannt" || (art === "fehler" && text === UNDELIVERED_STOP);

/** Nobody can say yet what the run has done. */
export const isUnknownEnd = (outcome: MakerRunOutcome): boolean =>
  outcome.grund === "zustand_unbekannt" || (needsOrderCheck(outcome) && !outcome.orderOffen);

const ENDED_WITHIN_MS = 120_000;

/** Whether the run ended so soon after that moment that what the user said then still holds. */
export const isRecentEnd = ({ zeitMs }: MakerRunOutcome, sinceMs: number | null | undefined): boolean =>
  typeof sinceMs === "number" && zeitMs >= sinceMs && zeitMs <= sinceMs + ENDED_WITHIN_MS;

/** Whether a close ended because the user stopped it after that moment, with nothing of it left in the market. */
export function isRecentAbortedClose(outcome: MakerRunOutcome, sinceMs: number | null | undefined): boolean {
  const { aktion, art, grund, orderOffen } = outcome;
  const isAborted = (art === "nicht_gefuellt" || art === "teilgefuellt") && grund === "abbruch" && orderOffen === false;
  return aktion === "close" && isAborted && isRecentEnd(outcome, sinceMs);
}

/** What a run tells next. */
export function goneOn(key: string, last: MakerRunProgress | undefined, next: MakerRunProgress): MakerRunProgress {
  const { orderPreis, startMs, aktion } = next;
  const before = last?.startMs === startMs ? last.fernster : undefined;
  const fernster = orderPreis === null || (before && isBeyond(key, aktion, before, orderPreis)) ? before : orderPreis;
  return fernster === undefined ? next : { ...next, fernster };
}

/** Whether a run's order would lie further from the market at that price than at the other one. */
export function isBeyond(key: string, aktion: MakerAction, price: number, other: number): boolean {
  const buys = makerOrderSide(parseMakerRunKey(key)?.seite ?? "long", aktion) === "long";
  return buys ? price < other : price > other;
}

function saysTheSame(last: MakerRunProgress | undefined, next: MakerRunProgress): boolean {
  const fields = ["orderPreis", "schritte", "restMenge", "ort", "aktion"] as const;
  return last !== undefined && fields.every((field) => last[field] === next[field]);
}

const withoutRun = ({ belegt, preise, fortschritt }: MakerRunState, key: string) => ({
  belegt: without(belegt, key),
  preise: without(preise, key),
  fortschritt: without(fortschritt, key),
});

function without<T>(map: ByRun<T>, key: string): ByRun<T> {
  const { [key]: _gone, ...left } = map;
  return left;
}
