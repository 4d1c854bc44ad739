import { startPoll } from "../../../state/poll";
import { cryptoTradeApi } from "../../../state/server/crypto-routes";
import { steadyNow } from "../../../state/steady-clock";
import { createStore } from "../../../state/storage/create-store";
import { t } from "../../../texts";
import { closeQuestion, leaveOpen } from "../../commands/running-commands";
import { askOrder } from "../orders/ask-order";
import { nameOfCommand, placesInTheWay } from "../sending/exchange-commands";
import { endReport } from "./end-report";
import {
  goneOn,
  heardOfRun,
  immediateCloseIntents,
  type MakerRunOutcome,
  type MakerRunProgress,
  MakerRunStore,
  makerOutcome,
  makerRunStoppers,
  needsOrderCheck,
  parseMakerRunKey,
  readOutcomes,
  stopMakerRun,
  UNDELIVERED_STOP,
} from "./maker-runs";
import { changeOpenRun, forgetOpenRun, type OpenRun, OpenRunsStore, openRun } from "./open-runs";
import { stateOf } from "./order-state";
import { logEnd, saysTheSame } from "./run-news";
import { isFinal, type MakerFinalReport, type PlacedOrder } from "./run-types";
import { followServerRun, listServerRuns, type ServerRunName } from "./server-run";

/**
 * Runs that go on on the server and don't hold their key any more: a stop or a start was never answered, or another run
 * has taken it. They can still be stopped.
 */
export const LeftRunsStore = createStore<{
  runs: Readonly<Record<string, { key: string; progress: MakerRunProgress }>>;
}>(() => ({ runs: {} }));

/** By run: how to end asking for it, or how to stop it on the server. */
const pursuits = new Map<string, { end?: () => void; stop?: () => void }>();
/** By run: what the user sees of its end, and what the protocol says of it. */
const shown = new Map<string, MakerRunOutcome>();
const logged = new Map<string, MakerRunOutcome>();

const ASK_EVERY_MS = 5000;
const ASK_SLOWEST_MS = 60_000;
/** An exchange lists an order at once; an order on its way gets there within a minute, or never. */
const MISSING_ORDER_ANSWERS = 12;

/** Takes up what was in the market when the user's last page or session ended. */
export function resumeMakerRuns(): undefined {
  for (const [id, run] of Object.entries(OpenRunsStore.getState().runs)) if (!isHere(run)) pursue(id);
}

/** After a run's end: what is still in the market, or may be, is watched until it is over. */
export function pursueRun(id: string, outcome: MakerRunOutcome): void {
  const run = openRun(id);
  if (!run || !(needsOrderCheck(outcome) || (outcome.grund === "fehler" && run.order))) {
    forgetOpenRun(id);
    return;
  }
  changeOpenRun(id, { grund: outcome.grund });
  shown.set(id, outcome);
  pursue(id);
}

/** The runs of a side that go on, with how to stop them. */
export function runsAt(key: string): { progress: MakerRunProgress; stop: () => void }[] {
  const progress = MakerRunStore.getState().fortschritt[key];
  const left = Object.entries(LeftRunsStore.getState().runs).filter(([, run]) => run.key === key);
  return [
    ...(progress ? [{ progress, stop: () => stopMakerRun(key) }] : []),
    ...left.map(([id, run]) => ({ progress: run.progress, stop: () => stopLeftRun(id) })),
  ];
}

/** Why no other run can start there. */
export const textOfHeld = (key: string): string =>
  t(runsAt(key).some(({ progress }) => progress.aktion === "open") ? "maker.laeuftSchon" : "maker.schliesstSchon");

/**
 * The user wants all of the side closed: whatever goes on there is stopped. At its end the rest of a close goes to the
 * market, and what a purchase got until then is told.
 */
export function leaveAtOnce(key: string): void {
  const runs = runsAt(key);
  if (runs.length > 0) immediateCloseIntents.set(key, Date.now());
  for (const { stop } of runs) stop();
}

/** The same for a position of which nothing is free: false where no run is closing it. */
export function hurryClose(key: string): boolean {
  const isClosing = runsAt(key).some(({ progress }) => progress.aktion === "close");
  if (isClosing) leaveAtOnce(key);
  return isClosing;
}

export function stopLeftRun(id: string): void {
  changeOpenRun(id, { isStopWanted: true });
  const [run, stop] = [openRun(id), pursuits.get(id)?.stop];
  if (stop) stop();
  // The server hasn't told yet whether it has it.
  else if (run) letGo(id, run);
}

/** Nobody waits for a run that can't be told to stop. It hears of that when it can. */
function letGo(id: string, run: OpenRun): void {
  if (!isHere(run)) return;
  freeKey(run);
  tell(id, run, { art: "fehler", text: UNDELIVERED_STOP });
  changeOpenRun(id, { grund: "fehler" });
}

const isHere = ({ key, startMs }: OpenRun) => MakerRunStore.getState().fortschritt[key]?.startMs === startMs;

function pursue(id: string): void {
  const run = openRun(id);
  if (!run || pursuits.has(id)) return;
  if (run.server && !run.grund) holdKey(id, run);
  if (run.order) watchOrder(id, run, run.order);
  else if (run.server?.id) followOnServer(id, run, { kennung: run.server.kennung, id: run.server.id });
  else if (run.server) findOnServer(id, run, run.server.kennung);
  else settle(id, run, { art: "beendet", grund: reasonOf(run), orderOffen: false });
}

/** The page was loaded anew, and the run has not ended: no second one may start beside it, nor before the server answers. */
function holdKey(id: string, run: OpenRun): void {
  const { key, startMs, schritte, menge: restMenge, aktion } = run;
  const { reservieren, meldeFortschritt } = MakerRunStore.getState();
  if (isHere(run) || !reservieren(key)) return;
  heardOfRun.set(key, steadyNow());
  makerRunStoppers.set(key, () => stopLeftRun(id));
  meldeFortschritt(key, { orderPreis: null, schritte, restMenge, startMs, ort: "server", aktion });
}

function freeKey(run: OpenRun): void {
  if (!isHere(run)) return;
  makerRunStoppers.delete(run.key);
  MakerRunStore.getState().freigeben(run.key);
}

function watchOrder(id: string, run: OpenRun, { clientOid, size }: PlacedOrder): void {
  const { exchange = "", symbol = "" } = parseMakerRunKey(run.key) ?? {};
  askBeforeNext(id, run, size);
  let missing = 0;
  const poll = startPoll({
    everyMs: ASK_EVERY_MS,
    slowestMs: ASK_SLOWEST_MS,
    ask: () => askOrder(exchange, symbol, clientOid),
    take: (answer) => {
      const state = stateOf(answer);
      if (state.art === "unbekannt") return;
      if (state.art === "gibt_es_nicht") missing += 1;
      if (state.art === "gibt_es_nicht" && missing < MISSING_ORDER_ANSWERS) return;
      // Another order beside one that still lies there would be filled as well.
      if (state.art !== "offen") closeQuestion(id);
      // His stop never got through. It is still his last word.
      if (state.art === "offen" && run.isStopWanted)
        void cryptoTradeApi.cancelOrder("futures", symbol, state.orderId, exchange).catch(() => {});
      // The order was to fill what all before it had left.
      const done = Number(run.menge) - Number(size) + ("gefuellt" in state ? state.gefuellt : 0);
      const orderOffen = state.art === "offen";
      const end = { amount: Number(run.menge), done, grund: reasonOf(run), orderOffen, anpassungen: run.schritte };
      const report = endReport(end);
      if (orderOffen) return tell(id, run, report);
      poll.end();
      settle(id, run, report);
    },
  });
  pursuits.set(id, { end: poll.end });
}

/** An order of it may lie in the market, where nobody sees it: another one would close or open as much again. */
function askBeforeNext(id: string, { key, aktion: action }: OpenRun, size: string): void {
  const run = parseMakerRunKey(key);
  if (!run) return;
  const { exchange, symbol, seite: side } = run;
  const request = { market: "futures", symbol, side, action, orderType: "limit", size, exchange } as const;
  const command = { kind: "order", request: { ...request, leverage_acknowledged: true } } as const;
  leaveOpen(id, placesInTheWay(command), t("trade.mayStillRun", { command: nameOfCommand(command) }));
}

/** Time awake: a start that is still on its way gets there within it, or never. */
const START_ON_ITS_WAY_MS = 60_000;

/** Its start was never answered. */
function findOnServer(id: string, run: OpenRun, kennung: string): void {
  const since = performance.now();
  askBeforeNext(id, run, run.menge);
  const poll = startPoll({
    everyMs: ASK_EVERY_MS,
    slowestMs: ASK_SLOWEST_MS,
    ask: listServerRuns,
    take: (runs) => {
      const found = runs.find((other) => other.kennung === kennung);
      if (!found && performance.now() - since < START_ON_ITS_WAY_MS) return;
      poll.end();
      closeQuestion(id);
      if (!found) return settle(id, run, { art: "beendet", grund: "zustand_unbekannt", orderOffen: false });
      changeOpenRun(id, { server: { kennung, id: String(found.id) } });
      pursuits.delete(id);
      pursue(id);
    },
  });
  pursuits.set(id, { end: poll.end });
}

function followOnServer(id: string, run: OpenRun, server: Required<ServerRunName>): void {
  const { key, aktion, startMs } = run;
  const stop = followServerRun(server, {
    melde: (report) => {
      if (!isFinal(report)) {
        const { orderPreis, anpassungen: schritte, restMenge } = report;
        const progress: MakerRunProgress = { orderPreis, schritte, restMenge, startMs, ort: "server", aktion };
        if (isHere(run)) {
          heardOfRun.set(key, steadyNow());
          MakerRunStore.getState().meldePreis(key, orderPreis);
          MakerRunStore.getState().meldeFortschritt(key, progress);
        } else {
          heardOfRun.set(id, steadyNow());
          LeftRunsStore.setState(({ runs }) => ({
            runs: { ...runs, [id]: { key, progress: goneOn(key, runs[id]?.progress, progress) } },
          }));
        }
        // The server can be heard again: now it hears too.
        if (openRun(id)?.isStopWanted) stop();
        return;
      }
      LeftRunsStore.setState(({ runs: { [id]: _gone, ...runs } }) => ({ runs }));
      if (report.art !== "fehler" || report.text !== UNDELIVERED_STOP) return settle(id, run, report);
      letGo(id, run);
      pursuits.delete(id);
      pursue(id);
    },
  });
  pursuits.set(id, { stop });
}

/** Nothing more will be learned of it. */
function settle(id: string, run: OpenRun, report: MakerFinalReport): void {
  freeKey(run);
  tell(id, run, report);
  pursuits.delete(id);
  shown.delete(id);
  logged.delete(id);
  forgetOpenRun(id);
}

/** Whoever has read that an order lies there hears of it again only when more of it is filled. That is always told. */
function tell(id: string, { key, menge, schritte, aktion, cTime }: OpenRun, report: MakerFinalReport): void {
  const { ausgang, belegt } = MakerRunStore.getState();
  const last = shown.get(id);
  if (last && readOutcomes.has(last)) changeOpenRun(id, { isDismissed: true });
  const outcome = makerOutcome(report, menge, schritte, aktion, cTime);
  if (!saysTheSame(logged.get(id) ?? last, outcome)) logEnd(key, report, menge);
  logged.set(id, outcome);
  if (saysTheSame(last, outcome)) return;
  const isFilled = outcome.art === "gefuellt" || (last !== undefined && last.rest !== outcome.rest);
  // What another run there has to say comes first.
  const isBehind = belegt[key] !== undefined || (ausgang[key] !== undefined && ausgang[key] !== last);
  if (!isFilled && (isBehind || openRun(id)?.isDismissed)) return;
  shown.set(id, outcome);
  MakerRunStore.setState({ ausgang: { ...ausgang, [key]: outcome } });
}

/** Why nobody follows the order any more. */
function reasonOf({ grund, isStopWanted }: OpenRun): Exclude<OpenRun["grund"], "gefuellt" | undefined> {
  if (isStopWanted) return "abbruch";
  if (grund && grund !== "gefuellt") return grund === "zustand_unbekannt" ? "fehler" : grund;
  return "fenster_zu";
}
