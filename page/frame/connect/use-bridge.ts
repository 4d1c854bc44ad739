import { useEffect, useRef, useState } from "react";
import type {
  BridgeCallResult,
  BridgeKeyStatus,
  BridgeLifecycleState,
  BridgeStatusSnapshot,
  BridgeUpdateStatus,
} from "../../../src/page-api/types";
import { startPoll } from "../../state/poll";
import { type DerivedBridgeState, deriveBridgeState } from "./bridge-rules";

const ASK_MS = 2500;

interface Watched {
  process: BridgeLifecycleState | null;
  snapshot: BridgeStatusSnapshot | null;
  key: BridgeKeyStatus | null;
  update: BridgeUpdateStatus | null;
}

/** Follows the local bridge while the view is shown. */
export function useBridge() {
  const [watched, setWatched] = useState<Watched>({ process: null, snapshot: null, key: null, update: null });
  useEffect(() => {
    const bridge = window.terminal?.bridge;
    if (!bridge) return;
    let ended = false;
    const take = <K extends keyof Watched>(field: K, value: Watched[K]) => {
      // A host that failed answers a record with an error, an unknown value answers null: both keep what is known.
      const failed = value === null || (typeof value === "object" && "error" in value);
      if (!ended && !failed) setWatched((known) => (known[field] === value ? known : { ...known, [field]: value }));
    };
    const ignore = () => {};
    const ask = () =>
      Promise.all([
        bridge.getState().then((answer) => take("process", answer.state ?? null), ignore),
        bridge.getStatus().then((snapshot) => take("snapshot", snapshot), ignore),
      ]);
    const poll = startPoll({ everyMs: ASK_MS, ask, worksOffline: true, restsHidden: true });
    bridge.keyStatus?.().then((status) => take("key", status), ignore);
    bridge.getUpdateStatus?.().then((status) => take("update", status), ignore);
    const ends = [
      bridge.onState((state) => take("process", state)),
      bridge.onStatus((snapshot) => take("snapshot", snapshot)),
      bridge.onKeyStatus?.((status) => take("key", status)),
      bridge.onUpdateStatus?.((status) => take("update", status)),
    ];
    return () => {
      ended = true;
      poll.end();
      for (const end of ends) end?.();
    };
  }, []);
  const dropConnection = (id: string) =>
    setWatched((known) => ({
      ...known,
      snapshot: known.snapshot && {
        ...known.snapshot,
        connections: known.snapshot.connections?.filter((connection) => connection.id !== id) ?? [],
      },
    }));
  return { ...watched, state: deriveBridgeState(watched.process, watched.snapshot), dropConnection };
}

/** Starts a stopped bridge once while the view is shown; a start that couldn't even be asked for doesn't count. */
export function useBridgeStart(state: DerivedBridgeState): () => Promise<void> {
  const started = useRef(false);
  const start = async () => {
    started.current = true;
    try {
      await window.terminal?.bridge.start();
    } catch {
      started.current = false;
    }
  };
  useEffect(() => {
    if ((state === "stopped" || state === "error") && !started.current) void start();
  }, [state]);
  return start;
}

/** The result of a bridge call, or a failure with the bridge's own words. */
export async function resultOf(call: Promise<BridgeCallResult> | undefined, name: string): Promise<unknown> {
  const answer = await call;
  if (answer?.ok === true) return answer.result;
  throw new Error(answer?.error || `${name} failed`);
}
