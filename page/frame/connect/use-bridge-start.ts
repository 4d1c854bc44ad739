import { useEffect, useRef } from "react";
import type { DerivedBridgeState } from "./bridge-rules";

/**
 * Starts a stopped bridge program automatically, but at most once while the component is mounted. A failed attempt
 * doesn't count, so the next change of `state` can cause another attempt. Returns a function that starts the bridge
 * program.
 */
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
