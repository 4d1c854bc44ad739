import type { BridgeLog } from "../log/bridge-log";
import { messageOf } from "../log/message-of";
import type { BridgeCalls } from "./bridge-calls";
import type { BridgeChild } from "./bridge-child";
import { PROBE } from "./bridge-protocol";
import { BridgeSilence } from "./bridge-silence";

const FIRST_PROBE_MS = 400;
const PROBE_INTERVAL_MS = 1_500;
const LOOK_MS = 1_000;

/** Asks a starting program for a sign of readiness. Both functions here give back the one that ends them. */
export function askUntilReady(child: BridgeChild, log: BridgeLog): () => void {
  const ask = () => {
    try {
      child.write(PROBE);
      log.log("bridge", "ready-probe sent (version)");
    } catch (error) {
      log.warn("bridge", "ready-probe write failed:", messageOf(error));
    }
  };
  const first = setTimeout(ask, FIRST_PROBE_MS);
  const next = setInterval(ask, PROBE_INTERVAL_MS);
  return () => {
    clearTimeout(first);
    clearInterval(next);
  };
}

/** Looks after a running program, and tells once when it hangs: with the methods that it still owes an answer to. */
export function watchForHang(
  child: BridgeChild,
  calls: BridgeCalls,
  onHang: (open: readonly string[]) => void,
): () => void {
  const silence = new BridgeSilence();
  const timer = setInterval(() => {
    const open = calls.open();
    const verdict = silence.judge({ spoke: child.hasSpoken(), open });
    if (verdict === "hung") {
      clearInterval(timer);
      onHang(open);
    } else if (verdict === "ask") {
      try {
        child.write(PROBE);
      } catch {
        // Its end is on its way, or the next looks find it silent.
      }
    }
  }, LOOK_MS);
  return () => clearInterval(timer);
}
