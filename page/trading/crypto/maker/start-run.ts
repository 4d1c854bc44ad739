import { newClientId } from "../../../state/client-id";
import { steadyNow } from "../../../state/steady-clock";
import { startLocalMakerRun } from "./futures-orders";
import { pursueRun } from "./left-runs";
import {
  heardOfRun,
  type MakerRunOutcome,
  MakerRunStore,
  makerOutcome,
  makerRunStoppers,
  stopMakerRun,
} from "./maker-runs";
import { changeOpenRun, noteOpenRun } from "./open-runs";
import { messageOf } from "./run-errors";
import { logEnd, logStart, logStep } from "./run-news";
import {
  isFinal,
  type MakerFinalReport,
  type MakerPlace,
  type MakerRunReport,
  type MakerRunRequest,
} from "./run-types";
import { type ServerRunOptions, startServerMakerRun } from "./server-run";

export interface MakerLaunch {
  /** Reserved by the caller. */
  key: string;
  /** Asks the server first: there the run outlives this window. */
  ueberServer: boolean;
  /** Of the position that is closed. */
  cTime?: MakerRunOutcome["cTime"];
  melde?(report: MakerRunReport): void;
}

/**
 * The one way to start a maker run. Keeps the register of runs and the action protocol, and what must be known of the run
 * when this page has gone. Never throws. Answers how to stop the run.
 */
export function startMakerRun(
  request: Omit<MakerRunRequest, "melde" | "merkeOrder">,
  serverOptions: ServerRunOptions,
  launch: MakerLaunch,
): () => void {
  const { aktion, menge } = request;
  const { key, ueberServer, cTime } = launch;
  const { meldePreis, meldeFortschritt, meldeAusgang } = MakerRunStore.getState();
  const id = newClientId();
  const startMs = Date.now();
  let ort: MakerPlace = ueberServer ? "server" : "terminal";
  let rest = menge;
  let schritte = 0;
  let hasOrder = false;
  let isOver = false;

  const progress = (orderPreis: number | null) =>
    meldeFortschritt(key, { orderPreis, schritte, restMenge: rest, startMs, ort, aktion });
  const end = (report: MakerFinalReport) => {
    isOver = true;
    makerRunStoppers.delete(key);
    logEnd(key, report, rest);
    const outcome = {
      ...makerOutcome(report, rest, schritte, aktion, cTime),
      ...(rest !== menge && { auftrag: menge }),
    };
    meldeAusgang(key, outcome);
    pursueRun(id, outcome);
  };
  const melde = (report: MakerRunReport) => {
    if (isOver) return;
    heardOfRun.set(key, steadyNow());
    const orderPreis = report.art === "laeuft" && Number.isFinite(report.orderPreis) ? report.orderPreis : null;
    meldePreis(key, orderPreis);
    if (isFinal(report)) end(report);
    else {
      const { anpassungen, restMenge } = report;
      if (anpassungen !== schritte || restMenge !== rest || (orderPreis !== null && !hasOrder)) logStep(key, report);
      if (anpassungen !== schritte) changeOpenRun(id, { schritte: anpassungen });
      hasOrder ||= orderPreis !== null;
      schritte = anpassungen;
      rest = restMenge;
      progress(orderPreis);
    }
    tell(report);
  };
  const tell = (report: MakerRunReport) => {
    // Whoever listens must not end the run with a mistake of his own.
    try {
      launch.melde?.(report);
    } catch (error) {
      console.error(error);
    }
  };

  heardOfRun.set(key, steadyNow());
  logStart(key, aktion, menge, ort);
  noteOpenRun(id, { key, aktion, menge, startMs, schritte, cTime });
  progress(null);
  const run: MakerRunRequest = { ...request, melde, merkeOrder: (order) => changeOpenRun(id, { order }) };
  const options: ServerRunOptions = {
    ...serverOptions,
    meldeOrt: (where) => {
      ort = where;
      if (where === "terminal") changeOpenRun(id, { server: undefined });
      const known = MakerRunStore.getState().fortschritt[key];
      if (known && !isOver) meldeFortschritt(key, { ...known, ort });
      serverOptions.meldeOrt?.(where);
    },
    merkeLauf: (server) => changeOpenRun(id, { server }),
  };
  const stop = startRunner(() => (ueberServer ? startServerMakerRun(run, options) : startLocalMakerRun(run)), melde);
  const stopRun = () => {
    changeOpenRun(id, { isStopWanted: true });
    stop();
  };
  if (!isOver) makerRunStoppers.set(key, stopRun);
  // A later run may have taken the key.
  return () => makerRunStoppers.get(key) === stopRun && stopMakerRun(key);
}

function startRunner(start: () => () => void, melde: (report: MakerRunReport) => void): () => void {
  try {
    return start();
  } catch (error) {
    melde({ art: "fehler", text: messageOf(error) });
    return () => {};
  }
}
