import type { LifecycleResult } from "../../../page-api/types";
import { messageOf } from "../../log/message-of";
import { within } from "../../within";
import type { LifecycleContext, LifecycleManager } from "./context";

const START_PATIENCE_MS = 3_000;

/** Stops the bridge and deletes the user's key. Call at a sign-out. */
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
  // Before the key is deleted, wait until no attempt to send it is running, because a late attempt would store the key
  // again.
  await keysEnd(context);
  keys.forgetKey();
  return failure === null ? { ok: true } : { ok: false, reason: "stop_failed", error: failure };
}

/**
 * If the bridge is being started, waits until the start has ended. Waits only a few seconds, so that a start that hangs
 * can't delay a sign-out or a quit.
 */
export async function startEnds({ operations }: LifecycleContext): Promise<void> {
  await within(START_PATIENCE_MS, operations.start.ended());
}

/**
 * Stops waiting for a new key from the server, and then waits until no attempt to send the key to the bridge is
 * running. Call after the bridge has stopped.
 */
export async function keysEnd({ keys, operations }: LifecycleContext): Promise<void> {
  keys.giveUp();
  await operations.start.ended();
  await keys.settled().catch(() => {});
}
