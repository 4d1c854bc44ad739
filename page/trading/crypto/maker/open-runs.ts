import { isRecord } from "../../../../src/page-api/is-record";
import { storedCommands } from "../../commands/stored-commands";
import type { MakerAction, MakerRunOutcome, PlacedOrder } from "./run-types";
import type { ServerRunName } from "./server-run";

/** A stored maker run (a limit order that follows the price) that is active or may have an order in the market. */
export interface OpenRun {
  key: string;
  aktion: MakerAction;
  menge: string;
  startMs: number;
  cTime?: MakerRunOutcome["cTime"];
  schritte: number;
  /** The last order that the page placed itself, without a run on the server. */
  order?: PlacedOrder;
  /**
   * Identifies a run on the server. Set before the request to start the run is sent, so that the run can be found even
   * if the answer is lost. Undefined for a run in this page.
   */
  server?: ServerRunName | undefined;
  /** True if the user has stopped the run. The server may not know this yet. */
  isStopWanted?: boolean;
  /** True if the user has closed the notice that an order of the run may still be in the market. */
  isDismissed?: boolean;
  /** The outcome in the notice that the user has closed (see `isDismissed`). */
  read?: MakerRunOutcome | undefined;
  /** Why the run ended, or "fehler" if the run couldn't be stopped. Undefined before that. */
  grund?: MakerRunOutcome["grund"];
}

export const {
  store: OpenRunsStore,
  get: openRun,
  note: noteOpenRun,
  change: changeOpenRun,
  forget: forgetOpenRun,
} = storedCommands<OpenRun, "runs">("terminal.user-mark.open-maker-runs", repaired, "runs");

function repaired(entry: unknown): OpenRun | undefined {
  if (!isRecord(entry)) return undefined;
  const { key, aktion, menge, startMs, schritte, order, server } = entry;
  const isUsable =
    [key, menge].every((text) => typeof text === "string") &&
    [startMs, schritte].every((value) => typeof value === "number") &&
    (aktion === "open" || aktion === "close") &&
    (order === undefined || (isRecord(order) && typeof order.clientOid === "string")) &&
    (server === undefined || (isRecord(server) && typeof server.kennung === "string"));
  return isUsable ? (entry as unknown as OpenRun) : undefined;
}
