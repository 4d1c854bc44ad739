import { isRecord } from "../../../../src/page-api/is-record";
import { soonOrFailed, statusOf } from "../../../state/server/api-client";
import { cryptoTradeApi, unlessRefused } from "../../../state/server/crypto-routes";
import type { ServerMakerRun } from "../../../state/server/crypto-types";
import { wait } from "../../../state/wait";
import { worldTime } from "../../../state/when";
import { resultOf } from "../trade-errors";
import { startLocalMakerRun } from "./futures-orders";
import { messageOf } from "./run-errors";
import {
  followSettings,
  isFinal,
  MAKER_END_REASONS,
  type MakerEndReason,
  type MakerPlace,
  type MakerRunReport,
  type MakerRunRequest,
  UNDELIVERED_STOP,
} from "./run-types";

export const MAKER_SERVER_POLL_MS = 1500;
export const MAKER_SERVER_MISSING_POLLS = 4;
export const MAKER_STOP_ATTEMPTS = 3;
const STOP_PAUSE_MS = 1000;

/**
 * Identifies a maker run (a limit order that follows the price) on the server. The page chooses `kennung`, and the
 * server chooses `id`.
 */
export interface ServerRunName {
  kennung: string;
  id?: string;
}

export interface ServerRunOptions {
  pricePrecision: number;
  leverageAcknowledged?: boolean;
  unverifiedAcknowledged?: boolean;
  meldeOrt?(ort: MakerPlace): void;
  /** Called before the request to start the run is sent, and again when the server has sent the run's id. */
  merkeLauf?(run: ServerRunName): void;
  warte?(ms: number): Promise<unknown>;
}

const LACKS_RUNNER = [404, 405, 501];

/**
 * Starts a maker run on the server. If the server doesn't support that, the page follows the price itself. Returns a
 * function that stops the run.
 */
export function startServerMakerRun(request: MakerRunRequest, options: ServerRunOptions): () => void {
  const { meldeOrt, merkeLauf, warte = wait } = options;
  const kennung = newRunName();
  let isStopping = false;
  let stopRunner: (() => void) | undefined;
  let isOver = false;
  const melde = (report: MakerRunReport) => {
    if (isOver) return;
    isOver = isFinal(report);
    request.melde(report);
  };

  const follow = (id: string) => {
    merkeLauf?.({ kennung, id });
    meldeOrt?.("server");
    stopRunner = followServerRun({ kennung, id }, { melde, warte });
    if (isStopping) stopRunner();
  };
  const findOwn = async () => {
    const runs = await listServerRuns().catch(() => []);
    const own = runs.find(
      ({ laeuft, kennung: name, boerse }) => laeuft && name === kennung && (!boerse || boerse === request.exchangeId),
    );
    if (own) follow(String(own.id));
    else melde({ art: "beendet", grund: "zustand_unbekannt", orderOffen: true });
  };
  const start = async () => {
    merkeLauf?.({ kennung });
    try {
      const body = bodyOf(request, options, kennung);
      const answer = await soonOrFailed(unlessRefused(cryptoTradeApi.nachzieherStart(body)));
      if (answer?.id) follow(String(answer.id));
      else await findOwn();
    } catch (error) {
      if (LACKS_RUNNER.includes(statusOf(error) ?? 0)) {
        if (isStopping) return melde({ art: "beendet", grund: "abbruch", orderOffen: false });
        meldeOrt?.("terminal");
        stopRunner = startLocalMakerRun({ ...request, melde });
      } else if (resultOf(error) === "unclear") await findOwn();
      else melde({ art: "fehler", text: messageOf(error) });
    }
  };
  void start();
  return () => {
    if (isStopping) return;
    isStopping = true;
    stopRunner?.();
  };
}

/**
 * Reports the state of a maker run on the server until the run has ended. Returns a function that stops the run.
 *
 * If the server has started a second run with the same `kennung`, that run is stopped at once. The request to start a
 * run has no idempotency key. So if the network delivers the request twice, the server starts two runs.
 */
export function followServerRun(
  { kennung, id }: Required<ServerRunName>,
  {
    melde,
    warte = wait,
  }: { melde(report: MakerRunReport): void; warte?: ((ms: number) => Promise<unknown>) | undefined },
): () => void {
  let isOver = false;
  let isStopping = false;
  let isDelivered = false;
  /** How many reports showed the run as active after the server had accepted the command to stop it. */
  let ignored = 0;
  const tell = (report: MakerRunReport) => {
    if (isOver) return;
    isOver = isFinal(report);
    melde(report);
  };
  const follow = async () => {
    let missing = 0;
    // Check at once after the start: if there are two runs, one must be stopped before both are filled.
    for (let pause = 0; !isOver; pause = MAKER_SERVER_POLL_MS) {
      if (pause > 0) await warte(pause);
      if (isOver) return;
      const runs = await listServerRuns().catch(() => null);
      if (!runs) continue;
      for (const run of runs) if (run.laeuft && run.kennung === kennung && String(run.id) !== id) stopDouble(run);
      const found = runs.find((run) => String(run.id) === id);
      missing = found ? 0 : missing + 1;
      if (found) tellOf(found);
      else if (missing >= MAKER_SERVER_MISSING_POLLS)
        tell({ art: "beendet", grund: "zustand_unbekannt", orderOffen: false });
    }
  };
  const stopDouble = (run: ServerMakerRun) =>
    void soonOrFailed(cryptoTradeApi.nachzieherStopp(String(run.id))).catch(() => {});
  const tellOf = (run: ServerMakerRun) => {
    const isRunning = run.laeuft !== false;
    // If the run is still active, an unreadable state doesn't mean that the run has ended.
    if (isRunning && !isReport(run.status)) return;
    if (isDelivered && ++ignored % MAKER_SERVER_MISSING_POLLS === 0) void stop();
    const report = normalizeServerMakerStatus(run);
    if (isRunning || isFinal(report)) tell(report);
    else tell({ art: "beendet", grund: "zustand_unbekannt", orderOffen: false });
  };
  const stop = async () => {
    for (let attempt = 1; attempt <= MAKER_STOP_ATTEMPTS; attempt += 1) {
      if (attempt > 1) await warte(STOP_PAUSE_MS);
      const send = () => soonOrFailed(unlessRefused(cryptoTradeApi.nachzieherStopp(id)));
      isDelivered = await send().then(
        () => true,
        () => false,
      );
      if (isDelivered || isOver) return;
    }
    tell({ art: "fehler", text: UNDELIVERED_STOP });
  };
  void follow();
  return () => {
    if (isStopping) return;
    isStopping = true;
    void stop();
  };
}

/**
 * Returns the server's report on a maker run (a limit order that follows the price). If that report can't be read,
 * returns a report that the run has ended with an unknown outcome.
 */
export function normalizeServerMakerStatus({ status }: Pick<ServerMakerRun, "status">): MakerRunReport {
  if (!isReport(status)) return { art: "beendet", grund: "zustand_unbekannt", orderOffen: false };
  if (status.art === "beendet")
    return { art: "beendet", grund: reasonOf(status.grund), orderOffen: status.orderOffen === true };
  return status.art === "teilgefuellt" ? { ...status, grund: reasonOf(status.grund) } : status;
}

export async function listServerRuns(): Promise<ServerMakerRun[]> {
  const answer = await soonOrFailed(cryptoTradeApi.nachzieherStand());
  if (!Array.isArray(answer?.auftraege)) throw new Error("no list of runs");
  return answer.auftraege;
}

function bodyOf(request: MakerRunRequest, options: ServerRunOptions, kennung: string) {
  const { exchangeId: exchange, exSymbol: symbol, seite, aktion: handlung, menge } = request;
  const { pricePrecision, leverageAcknowledged, unverifiedAcknowledged } = options;
  return {
    exchange,
    kennung,
    symbol,
    seite,
    handlung,
    menge,
    pricePrecision,
    einstellungen: followSettings(request),
    ...(leverageAcknowledged === true && { leverageAcknowledged }),
    ...(unverifiedAcknowledged === true && { unverifiedAcknowledged }),
  };
}

const KINDS = ["laeuft", "gefuellt", "teilgefuellt", "fehler", "beendet"];

const isReport = (status: unknown): status is MakerRunReport =>
  isRecord(status) && KINDS.includes(status.art as string);

const reasonOf = (grund: unknown): MakerEndReason =>
  MAKER_END_REASONS.find((reason) => reason === grund) ?? "zustand_unbekannt";

function newRunName(): string {
  const random = Array.from({ length: 10 }, () => Math.floor(Math.random() * 36).toString(36)).join("");
  return `t${worldTime().toString(36)}${random}`;
}
