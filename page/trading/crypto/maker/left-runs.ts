import { startPoll } from "../../../state/poll";
import { cryptoTradeApi } from "../../../state/server/crypto-routes";
import { awakeNow } from "../../../state/when";
import { t } from "../../../texts";
import { closeQuestion, leaveOpen } from "../../commands/running-commands";
import { askOrder } from "../orders/ask-order";
import { nameOfCommand, placesInTheWay } from "../sending/exchange-commands";
import { endReport } from "./end-report";
import { forgetRun, makerRunStoppers, needsOrderCheck, noteRun, parseMakerRunKey, runOf } from "./maker-runs";
import { changeOpenRun, forgetOpenRun, type OpenRun, OpenRunsStore, openRun } from "./open-runs";
import { stateOf } from "./order-state";
import { tellEnd, tellProgress } from "./run-news";
import { isFinal, type MakerFinalReport, type MakerRunOutcome, type PlacedOrder, UNDELIVERED_STOP } from "./run-types";
import { followServerRun, listServerRuns, type ServerRunName } from "./server-run";

const ASK_EVERY_MS = 5000;
const ASK_SLOWEST_MS = 60_000;
/** An order reaches the exchange within a minute or never. So after this many answers without it, it doesn't exist. */
const MISSING_ORDER_ANSWERS = 12;

/**
 * Call after a sign-in. Continues to check earlier maker runs that may still be active or have an order in the market,
 * for example after a reload.
 */
export function resumeMakerRuns(): undefined {
  for (const [id, run] of Object.entries(OpenRunsStore.getState().runs)) {
    if (makerRunStoppers.has(id)) continue;
    // If the run may still be active on the server, show it as active before the server answers, so that the user can't
    // start a second run for the same position.
    if (run.server && !run.grund) showGoing(id, run);
    else noteRun(id, { key: run.key, outcome: run.read, isDismissed: run.isDismissed ?? false });
    startCheck(id, run);
  }
}

/** Call when a maker run has reported its end. Keeps checking the run if the run or its order may still be active. */
export function pursueRun(id: string, outcome: MakerRunOutcome): void {
  const run = openRun(id);
  const { grund } = outcome;
  if (run && (needsOrderCheck(outcome) || (grund === "fehler" && run.order))) {
    changeOpenRun(id, { grund });
    startCheck(id, { ...run, grund });
  } else forgetOpenRun(id);
}

function startCheck(id: string, run: OpenRun): void {
  if (run.order) watchOrder(id, run, run.order);
  else if (run.server?.id) followOnServer(id, run, { kennung: run.server.kennung, id: run.server.id });
  else if (run.server) findOnServer(id, run, run.server.kennung);
  else settle(id, run, { art: "beendet", grund: reasonOf(id), orderOffen: false });
}

function showGoing(id: string, { key, startMs, schritte, menge: restMenge, aktion }: OpenRun): void {
  const progress = { orderPreis: null, schritte, restMenge, startMs, ort: "server", aktion } as const;
  noteRun(id, { ...runOf(id), key, progress });
}

function watchOrder(id: string, run: OpenRun, { clientOid, size }: PlacedOrder): void {
  const { exchange = "", symbol = "" } = parseMakerRunKey(run.key) ?? {};
  askBeforeNext(id, run, size);
  // This entry tells `resumeMakerRuns` that the run is already being checked. Its stop function is empty, because the
  // order no longer follows the price, so there is nothing to stop.
  makerRunStoppers.set(id, () => {});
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
      // If this order isn't open any more, remove the warning that `askBeforeNext` shows before the next order.
      if (state.art !== "offen") closeQuestion(id);
      // If the user has stopped the run but the order is still open, the exchange never got the cancel. So send it now.
      if (state.art === "offen" && openRun(id)?.isStopWanted)
        void cryptoTradeApi.cancelOrder("futures", symbol, state.orderId, exchange).catch(() => {});
      // Each order of a run is for everything that isn't filled yet. So the run's earlier orders have filled the
      // difference between the run's amount and the size of this order.
      const done = Number(run.menge) - Number(size) + ("gefuellt" in state ? state.gefuellt : 0);
      const orderOffen = state.art === "offen";
      const end = { amount: Number(run.menge), done, grund: reasonOf(id), orderOffen, anpassungen: run.schritte };
      const report = endReport(end);
      if (orderOffen) return void tellEnd(id, run, report);
      poll.end();
      settle(id, run, report);
    },
  });
}

/**
 * Makes the terminal ask the user before the next order. An order of this run may still be in the market, and both
 * orders together could open or close too much.
 */
function askBeforeNext(id: string, { key, aktion: action }: OpenRun, size: string): void {
  const run = parseMakerRunKey(key);
  if (!run) return;
  const { exchange, symbol, seite: side } = run;
  const request = { market: "futures", symbol, side, action, orderType: "limit", size, exchange } as const;
  const command = { kind: "order", request: { ...request, leverage_acknowledged: true } } as const;
  leaveOpen(id, placesInTheWay(command), t("trade.mayStillRun", { command: nameOfCommand(command) }));
}

/**
 * If the server doesn't know the run after this time, the request to start the run never arrived. The computer's sleep
 * isn't counted.
 */
const START_ON_ITS_WAY_MS = 60_000;

/** Looks for a maker run on the server. Call this if the request to start the run was never answered. */
function findOnServer(id: string, run: OpenRun, kennung: string): void {
  const since = awakeNow();
  askBeforeNext(id, run, run.menge);
  makerRunStoppers.set(id, () => {
    changeOpenRun(id, { isStopWanted: true });
    // The run can't be stopped before the server lists it. So tell the user that stopping has failed for now. Once the
    // server lists the run, `followOnServer` stops it.
    reportStopFailed(id, run);
  });
  const poll = startPoll({
    everyMs: ASK_EVERY_MS,
    slowestMs: ASK_SLOWEST_MS,
    ask: listServerRuns,
    take: (runs) => {
      const found = runs.find((other) => other.kennung === kennung);
      if (!found && awakeNow() - since < START_ON_ITS_WAY_MS) return;
      poll.end();
      closeQuestion(id);
      if (!found) return settle(id, run, { art: "beendet", grund: "zustand_unbekannt", orderOffen: false });
      const server = { kennung, id: String(found.id) };
      changeOpenRun(id, { server });
      followOnServer(id, run, server);
    },
  });
}

function followOnServer(id: string, run: OpenRun, server: Required<ServerRunName>): void {
  const stop = followServerRun(server, {
    melde: (report) => {
      if (!isFinal(report)) {
        if (!runOf(id)?.progress) showGoing(id, run);
        tellProgress(id, report);
        // The server answers again, so now the command to stop the run can reach it.
        if (openRun(id)?.isStopWanted) stop();
      } else if (report.art !== "fehler" || report.text !== UNDELIVERED_STOP) settle(id, run, report);
      else {
        reportStopFailed(id, run);
        followOnServer(id, run, server);
      }
    },
  });
  makerRunStoppers.set(id, () => {
    changeOpenRun(id, { isStopWanted: true });
    stop();
  });
}

/**
 * Tells the user that the run can't be stopped now. The run then counts as ended, so that it doesn't block a new run
 * for the same pair and side. If the server reports the run as active later, the run is shown as active again.
 */
function reportStopFailed(id: string, run: OpenRun): void {
  const { progress, outcome } = runOf(id) ?? {};
  if (!progress || outcome?.text === UNDELIVERED_STOP) return;
  tellEnd(id, run, { art: "fehler", text: UNDELIVERED_STOP });
  changeOpenRun(id, { grund: "fehler" });
}

/** Stores how the run ended, so that the user gets a notice, and stops checking the run. */
function settle(id: string, run: OpenRun, report: MakerFinalReport): void {
  makerRunStoppers.delete(id);
  tellEnd(id, run, report);
  forgetOpenRun(id);
  if (runOf(id)?.isDismissed) forgetRun(id);
}

/** Returns why the run's order no longer follows the price. */
function reasonOf(id: string): Exclude<OpenRun["grund"], "gefuellt" | undefined> {
  const { grund, isStopWanted } = openRun(id) ?? {};
  if (isStopWanted) return "abbruch";
  return grund && grund !== "gefuellt" && grund !== "zustand_unbekannt" ? grund : "fenster_zu";
}
