import type {
  BridgeCallResult,
  BridgeKeyStatus,
  BridgeLifecycleState,
  BridgeStatusSnapshot,
  BridgeUpdateStatus,
} from "../../../src/page-api/types";
import { endOfAll } from "../../state/end-of-all";
import { startPoll } from "../../state/poll";
import { useReports } from "../../state/use-answer";
import { deriveBridgeState } from "./bridge-rules";

const ASK_MS = 2500;

interface Watched {
  process: BridgeLifecycleState | null;
  snapshot: BridgeStatusSnapshot | null;
  key: BridgeKeyStatus | null;
  update: BridgeUpdateStatus | null;
  /** Loads the state immediately, for example after a command. */
  refresh(): void;
}

const UNKNOWN: Watched = { process: null, snapshot: null, key: null, update: null, refresh: () => {} };

/** Returns the state of the local bridge, and keeps it up to date while the view is shown. */
export function useBridge() {
  const watched = useReports("", UNKNOWN, watchBridge);
  return { ...watched, state: deriveBridgeState(watched.process, watched.snapshot) };
}

function watchBridge(tell: (news: Partial<Watched>) => void) {
  const bridge = window.terminal?.bridge;
  if (!bridge) return;
  const take = <K extends keyof Watched>(field: K, value: Watched[K]) => {
    // The main process returns an `error` after a failure, and null for an unknown value. In both cases, the old value
    // stays.
    const failed = value === null || (typeof value === "object" && "error" in value);
    if (!failed) tell({ [field]: value });
  };
  const ignore = () => {};
  const ask = () =>
    Promise.all([
      bridge.getState().then((answer) => take("process", answer.state ?? null), ignore),
      bridge.getStatus().then((snapshot) => take("snapshot", snapshot), ignore),
    ]);
  const poll = startPoll({ everyMs: ASK_MS, ask, worksOffline: true, restsHidden: true });
  tell({ refresh: poll.askNow });
  bridge.keyStatus?.().then((status) => take("key", status), ignore);
  bridge.getUpdateStatus?.().then((status) => take("update", status), ignore);
  return endOfAll([
    poll.end,
    bridge.onState((state) => take("process", state)),
    bridge.onStatus((snapshot) => take("snapshot", snapshot)),
    bridge.onKeyStatus?.((status) => take("key", status)),
    bridge.onUpdateStatus?.((status) => take("update", status)),
  ]);
}

/** Returns the result of a bridge call. Throws an error with the bridge's message if the call failed. */
export async function resultOf(call: Promise<BridgeCallResult> | undefined, name: string): Promise<unknown> {
  const answer = await call;
  if (answer?.ok === true) return answer.result;
  throw new Error(answer?.error || `${name} failed`);
}
