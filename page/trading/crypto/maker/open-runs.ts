import { isRecord } from "../../../../src/page-api/is-record";
import { storedCommands } from "../../commands/stored-commands";
import type { MakerAction, MakerRunOutcome, PlacedOrder } from "./run-types";
import type { ServerRunName } from "./server-run";

/** A run of which something may still be in the market. */
export interface OpenRun {
  key: string;
  aktion: MakerAction;
  menge: string;
  startMs: number;
  cTime?: MakerRunOutcome["cTime"];
  schritte: number;
  /** The last order that the page placed. */
  order?: PlacedOrder;
  /** Where the server follows the price. */
  server?: ServerRunName | undefined;
  /** The user wants it stopped, and the server may not have heard it. */
  isStopWanted?: boolean;
  /** The user has seen that its order lies in the market, and wants to hear no more of it. */
  isDismissed?: boolean;
  /** What stood there then. */
  read?: MakerRunOutcome | undefined;
  /** Why it ended, once it has. */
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
