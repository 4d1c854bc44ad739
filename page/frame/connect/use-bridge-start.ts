import { useEffect, useRef } from "react";
import type { DerivedBridgeState } from "./bridge-rules";

/**
 * Starts a stopped bridge automatically, but only once while the view is shown. If the request fails, the next change
 * of the bridge's state can start it again.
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
