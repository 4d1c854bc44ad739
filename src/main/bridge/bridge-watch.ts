import type { BridgeLog } from "../log/bridge-log";
import { messageOf } from "../log/message-of";
import type { BridgeCalls } from "./bridge-calls";
import type { BridgeChild } from "./bridge-child";
import { PROBE } from "./bridge-protocol";
import { BridgeSilence } from "./bridge-silence";

const FIRST_PROBE_MS = 400;
const PROBE_INTERVAL_MS = 1_500;
const LOOK_MS = 1_000;

/** Asks a starting program again and again for a sign that it is ready. Returns a function that stops this. */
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

/**
 * Checks a running program every second. If it hangs, calls `onHang` once, with the methods of its unanswered requests.
 * Returns a function that stops the checks.
 */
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
        // Ignore the error: the program is ending, or the next checks will find it silent.
      }
    }
  }, LOOK_MS);
  return () => clearInterval(timer);
}
