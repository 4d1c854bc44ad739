import { isRecord } from "../../../src/page-api/is-record";
import { createPersistedStore, repairEntries } from "../../state/storage/create-store";
import { USER_MARK_PREFIX } from "../../state/storage/user-keys";
import type { MakerRunOutcome } from "./maker-runs";
import type { MakerAction, PlacedOrder } from "./run-types";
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
  /** Why it ended, once it has. */
  grund?: MakerRunOutcome["grund"];
}

/** Written before an order leaves, and stored: a page that is loaded anew must be able to tell what became of it. */
export const OpenRunsStore = createPersistedStore<{ runs: Readonly<Record<string, OpenRun>> }>(
  {
    key: `${USER_MARK_PREFIX}open-maker-runs`,
    merge: (stored, initial) => ({ ...initial, runs: repairEntries(stored, "runs", repaired) }),
  },
  () => ({ runs: {} }),
);

export const openRun = (id: string): OpenRun | undefined => OpenRunsStore.getState().runs[id];

export const noteOpenRun = (id: string, run: OpenRun): void =>
  OpenRunsStore.setState(({ runs }) => ({ runs: { ...runs, [id]: run } }));

export const changeOpenRun = (id: string, patch: Partial<OpenRun>): void =>
  OpenRunsStore.setState(({ runs }) => (runs[id] ? { runs: { ...runs, [id]: { ...runs[id], ...patch } } } : {}));

export const forgetOpenRun = (id: string): void =>
  OpenRunsStore.setState(({ runs: { [id]: _gone, ...runs } }) => ({ runs }));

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
