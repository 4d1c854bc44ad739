import { newClientId } from "../../../state/client-id";
import { steadyNow, worldTime } from "../../../state/when";
import { startLocalMakerRun } from "./futures-orders";
import { pursueRun } from "./left-runs";
import { changeRun, forgetEnds, heardOfRun, makerRunStoppers, noteRun, runOf, stopRun } from "./maker-runs";
import { changeOpenRun, noteOpenRun, openRun } from "./open-runs";
import { messageOf } from "./run-errors";
import { logStart, tellEnd, tellProgress } from "./run-news";
import { isFinal, type MakerPlace, type MakerRunOutcome, type MakerRunReport, type MakerRunRequest } from "./run-types";
import { type ServerRunOptions, startServerMakerRun } from "./server-run";

export interface MakerLaunch {
  key: string;
  /** True to start the run on the server if possible. The run then goes on even if this window is closed. */
  ueberServer: boolean;
  /** The opening time of the position that the run closes, as given by the exchange. */
  cTime?: MakerRunOutcome["cTime"];
  melde?(report: MakerRunReport): void;
}

/**
 * Starts a maker run. Start all runs with this function, because it also updates the list of runs and the log, and
 * stores the run, so that it can be found after a reload. Never throws. Returns a function that stops the run.
 */
export function startMakerRun(
  request: Omit<MakerRunRequest, "melde" | "merkeOrder">,
  serverOptions: ServerRunOptions,
  launch: MakerLaunch,
): () => void {
  const { aktion, menge } = request;
  const { key, ueberServer, cTime } = launch;
  const id = newClientId();
  const ort: MakerPlace = ueberServer ? "server" : "terminal";
  const started = { key, aktion, menge, startMs: worldTime(), schritte: 0, cTime };
  let isOver = false;

  const melde = (report: MakerRunReport) => {
    if (isOver) return;
    isOver = isFinal(report);
    if (isFinal(report)) {
      makerRunStoppers.delete(id);
      pursueRun(id, tellEnd(id, started, report));
    } else {
      tellProgress(id, report);
      const { anpassungen: schritte } = report;
      if (schritte !== openRun(id)?.schritte) changeOpenRun(id, { schritte });
    }
    // An error in the listener must not end the run.
    try {
      launch.melde?.(report);
    } catch (error) {
      console.error(error);
    }
  };

  heardOfRun.set(id, steadyNow());
  logStart(key, aktion, menge, ort);
  noteOpenRun(id, started);
  forgetEnds(key);
  const { startMs, schritte } = started;
  noteRun(id, { key, progress: { orderPreis: null, schritte, restMenge: menge, startMs, ort, aktion } });
  const run: MakerRunRequest = { ...request, melde, merkeOrder: (order) => changeOpenRun(id, { order }) };
  const options: ServerRunOptions = {
    ...serverOptions,
    meldeOrt: (where) => {
      if (where === "terminal") changeOpenRun(id, { server: undefined });
      const { progress } = runOf(id) ?? {};
      if (progress) changeRun(id, { progress: { ...progress, ort: where } });
      serverOptions.meldeOrt?.(where);
    },
    merkeLauf: (server) => changeOpenRun(id, { server }),
  };
  const stop = startRunner(() => (ueberServer ? startServerMakerRun(run, options) : startLocalMakerRun(run)), melde);
  if (!isOver)
    makerRunStoppers.set(id, () => {
      changeOpenRun(id, { isStopWanted: true });
      stop();
    });
  return () => stopRun(id);
}

function startRunner(start: () => () => void, melde: (report: MakerRunReport) => void): () => void {
  try {
    return start();
  } catch (error) {
    melde({ art: "fehler", text: messageOf(error) });
    return () => {};
  }
}
