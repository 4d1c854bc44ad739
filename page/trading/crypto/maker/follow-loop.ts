import { wait } from "../../../state/wait";
import { steadyNow } from "../../../state/when";
import { resultOf } from "../trade-errors";
import { endReport } from "./end-report";
import { FillTally } from "./fill-tally";
import { formatOrderSize, isPostOnlyRejection, makerOrderSide, makerStep } from "./maker-step";
import { askOrderState, lookAtOrder, type MakerBoerse, type OrderState } from "./order-state";
import { messageOf, textsOf } from "./run-errors";
import type { FollowSettings, MakerEndReason, MakerRunReport, MakerRunRequest } from "./run-types";

export const MAKER_MAX_REJECTIONS = 5;
export const MAKER_MAX_STEPS = 200;
export const MAKER_MAX_RUNTIME_MS = 3_600_000;
export const MAKER_CANCEL_CHECKS = 4;
export const MAKER_CHECK_INTERVAL_MS = 400;
export const MAKER_MAX_UNKNOWN = 5;
export const MAKER_AFTER_PLACE_WAIT_MS = 300;

interface FollowRun extends Pick<MakerRunRequest, "seite" | "aktion" | "menge" | "tick"> {
  boerse: MakerBoerse;
  einstellungen: FollowSettings;
  melde(report: MakerRunReport): void;
  /** Returns the current time in ms. */
  jetzt?: () => number;
  warte?: (ms: number) => Promise<unknown>;
}

/**
 * Carries out a maker run: keeps a post-only order a few price steps from the market until the amount is filled. A new
 * order is placed only when the last one has certainly ended, so that there are never two orders. Returns a function
 * that stops the run.
 */
export function runMakerFollowLoop(run: FollowRun): () => void {
  const { boerse, tick, einstellungen, melde, jetzt = steadyNow, warte = wait } = run;
  const { abstandTicks, minAbstandMs, nachAblauf } = einstellungen;
  const seite = makerOrderSide(run.seite, run.aktion);
  const amount = Number(run.menge);
  const fills = new FillTally(amount);
  const startMs = jetzt();
  let startPreis = 0;
  let order: { orderId: string; kennung: string; preis: number } | null = null;
  let anpassungen = 0;
  let rejections = 0;
  let unknowns = 0;
  let placedMs = 0;
  let isStopping = false;
  let isDone = false;
  let wake = () => {};

  function finish(grund: MakerEndReason, orderOffen: boolean, text?: string): void {
    if (isDone) return;
    isDone = true;
    const report = endReport({ amount, done: fills.filled, grund, orderOffen, anpassungen, text });
    const hasFailed = report.art === "beendet" && grund === "fehler";
    melde(hasFailed ? { art: "fehler", text: text || "fehler" } : report);
  }

  function book(gefuellt: number): void {
    fills.end(gefuellt);
    order = null;
  }

  function countRejection(): void {
    rejections += 1;
    if (rejections >= MAKER_MAX_REJECTIONS) finish("ablehnungen", false);
  }

  /** Updates the run with the order's state. Returns false if the state doesn't show what became of the order. */
  function take(state: OrderState): boolean {
    if (state.art === "offen") {
      fills.see(state.gefuellt);
      rejections = 0;
    } else if (state.art === "fertig") {
      book(state.gefuellt);
      if (fills.isFilled() || state.storniert) finish("fremd_storniert", false);
    } else if (state.art === "abgelehnt") {
      book(state.gefuellt);
      countRejection();
    } else return false;
    return true;
  }

  /**
   * Cancels the order. If the order may still be in the market after that, ends the run, because the next order could
   * fill the same amount again.
   */
  async function cancel(): Promise<void> {
    if (!order) return;
    const { orderId, kennung } = order;
    const hasFailed = await boerse.storniere(orderId).then(
      () => false,
      () => true,
    );
    for (let check = 1; check <= MAKER_CANCEL_CHECKS; check += 1) {
      const state = await askOrderState(boerse, kennung);
      if (state.art === "fertig") return book(state.gefuellt);
      if (state.art === "abgelehnt") return void take(state);
      if (state.art === "offen") {
        fills.see(state.gefuellt);
        if (hasFailed) return finish("storno_fehlgeschlagen", true);
      }
      if (check < MAKER_CANCEL_CHECKS) await warte(MAKER_CHECK_INTERVAL_MS);
    }
    finish("zustand_unbekannt", false);
  }

  /** Places an order. Returns true if the order was in the market, even if it has already ended. */
  async function place(preis: number): Promise<boolean> {
    const menge = formatOrderSize(fills.remaining);
    if (menge === "0") {
      finish("zeit", false);
      return false;
    }
    const kennung = boerse.kennung();
    let text = "keine Order-Nummer von der Boerse";
    let isRefused = false;
    const settle = (orderId: string) => {
      order = { orderId, kennung, preis };
      placedMs = jetzt();
    };
    try {
      const orderId = await boerse.setze(preis, menge, kennung);
      if (orderId) {
        settle(orderId);
        return true;
      }
    } catch (error) {
      if (isPostOnlyRejection(textsOf(error))) {
        countRejection();
        return false;
      }
      text = messageOf(error);
      isRefused = resultOf(error) !== "unclear";
    }
    // The order may still have arrived. Don't place another one before it is certain that this one doesn't exist.
    let state = await askOrderState(boerse, kennung);
    if (state.art === "gibt_es_nicht") {
      await warte(MAKER_CHECK_INTERVAL_MS);
      state = await askOrderState(boerse, kennung);
    }
    if (state.art === "offen") {
      settle(state.orderId);
      fills.see(state.gefuellt);
      return true;
    }
    // Some exchanges don't find a new order until some seconds after it was placed. So if they report that the order
    // doesn't exist, that is certain only if the request to place the order was rejected.
    if (state.art === "gibt_es_nicht") finish(isRefused ? "fehler" : "zustand_unbekannt", false, text);
    else if (state.art === "unbekannt") finish("zustand_unbekannt", false, text);
    else if (state.art === "abgelehnt") take(state);
    else {
      book(state.gefuellt);
      if (fills.isFilled() || state.storniert) finish("fremd_storniert", false, text);
      return true;
    }
    return false;
  }

  /** Cancels the order, and places a new one at the price `preis`. Returns true if the new order was placed. */
  async function move(preis: number): Promise<boolean> {
    if (!order) return false;
    const state = await lookAtOrder(boerse, order);
    if (!take(state)) finish("zustand_unbekannt", false);
    if (isDone || state.art !== "offen") return false;
    await cancel();
    if (isDone) return false;
    if (fills.isFilled()) finish("zeit", false);
    if (isDone || isStopping || !(await place(preis))) return false;
    anpassungen += 1;
    return true;
  }

  async function end(grund: MakerEndReason, cancelFirst: boolean): Promise<void> {
    if (order && cancelFirst) await cancel();
    else if (order) {
      const state = await lookAtOrder(boerse, order);
      if (state.art === "offen") {
        take(state);
        return finish(grund, true);
      }
      if (state.art !== "fertig" && state.art !== "abgelehnt") return finish("zustand_unbekannt", false);
      book(state.gefuellt);
    }
    finish(grund, false);
  }

  async function round(): Promise<void> {
    if (isStopping) return end("abbruch", true);
    const aktuellerPreis = Math.max(0, Number(boerse.kurs()) || 0);
    startPreis ||= aktuellerPreis;
    const jetztMs = jetzt();
    if (jetztMs - startMs >= MAKER_MAX_RUNTIME_MS) return end("max_laufzeit", false);
    if (anpassungen >= MAKER_MAX_STEPS) return end("max_schritte", false);
    const orderPreis = order?.preis ?? null;
    const times = { jetztMs, startMs, letzteAnpassungMs: placedMs };
    const decision = makerStep(
      { ...einstellungen, ...times, startPreis, aktuellerPreis, orderPreis, seite, tick },
      abstandTicks + rejections,
    );
    if (decision.art === "aufgeben") return end(decision.grund, nachAblauf === "abbrechen");
    let isPlacing = false;
    if (decision.art === "setzen") isPlacing = await place(decision.preis);
    else if (decision.art === "verschieben") isPlacing = await move(decision.preis);
    if (isDone || isStopping) return;
    const restMenge = formatOrderSize(fills.rest);
    melde({ art: "laeuft", orderPreis: order?.preis ?? null, anpassungen, seitMs: jetzt() - startMs, restMenge });
    await pause(isPlacing);
    if (isStopping || !order) return;
    unknowns = take(await lookAtOrder(boerse, order)) ? 0 : unknowns + 1;
    if (unknowns >= MAKER_MAX_UNKNOWN) finish("zustand_unbekannt", false);
  }

  async function pause(isPlacing: boolean): Promise<void> {
    const ms = Math.min(2000, Math.max(250, minAbstandMs));
    await new Promise<void>((resolve) => {
      wake = resolve;
      void warte(isPlacing ? Math.min(MAKER_AFTER_PLACE_WAIT_MS, ms) : ms).then(() => resolve());
    });
  }

  async function follow(): Promise<void> {
    try {
      while (!isDone) await round();
    } catch (error) {
      finish("zustand_unbekannt", false, messageOf(error));
    }
  }
  void follow();
  return () => {
    isStopping = true;
    wake();
  };
}
