import type { LifecycleResult } from "../../../page-api/types";
import { messageOf } from "../../log/message-of";
import { within } from "../../within";
import type { LifecycleContext, LifecycleManager } from "./context";

const START_PATIENCE_MS = 3_000;

/** For a sign-out: the bridge stops, and nothing of the user's key is left. */
export function stopCleanly(context: LifecycleContext): Promise<LifecycleResult> {
  const { getManager, keys, operations } = context;
  const manager = getManager();
  if (!manager) return Promise.resolve({ ok: false, reason: "no_bridge" });
  if (operations.shutdown && !operations.stop.isRunning) {
    return operations.shutdown.then(() => {
      keys.forgetKey();
      return { ok: true, reason: "terminal_shutdown" };
    });
  }
  return operations.stop.run(() => stopAndForgetKey(context, manager));
}

async function stopAndForgetKey(context: LifecycleContext, manager: LifecycleManager): Promise<LifecycleResult> {
  const { keys, operations } = context;
  operations.noteEnd();
  await startEnds(context);
  const failure = await manager.stop().then(() => null, messageOf);
  // A late push would store the key again.
  await keysEnd(context);
  keys.forgetKey();
  return failure === null ? { ok: true } : { ok: false, reason: "stop_failed", error: failure };
}

/** A start may finish what it is doing, but one that hangs holds up neither a sign-out nor a quit. */
export async function startEnds({ operations }: LifecycleContext): Promise<void> {
  await within(START_PATIENCE_MS, operations.start.ended());
}

/** For a stopped bridge: what still waits for its key ends now, and nothing new begins. */
export async function keysEnd({ keys, operations }: LifecycleContext): Promise<void> {
  keys.giveUp();
  await operations.start.ended();
  await keys.settled().catch(() => {});
}
