import { messageOf } from "../../log/message-of";
import { autoStart } from "./auto-start";
import type { LifecycleContext } from "./context";
import { keysEnd, startEnds } from "./stop";

export function beginShutdown(context: LifecycleContext, reason: "update" | "quit"): Promise<void> {
  const { keys, operations } = context;
  operations.isQuitting ||= reason === "quit";
  if (operations.shutdown) return operations.shutdown;
  operations.noteEnd();
  keys.shutDown();
  operations.shutdown = shutDown(context, reason);
  return operations.shutdown;
}

async function shutDown(context: LifecycleContext, reason: string): Promise<void> {
  const { getManager, operations, log } = context;
  log.log("lifecycle", `terminal-shutdown (${reason}): Bridge wird gestoppt`);
  // Wait for these operations first. If one of them is already stopping the process, a second `stop` would return too
  // early.
  await startEnds(context);
  await operations.updateRestart.ended();
  await operations.stop.ended();
  try {
    await getManager()?.stop();
  } catch (error) {
    console.error(`[bridge] stop before ${reason} failed:`, messageOf(error));
  }
  await keysEnd(context);
  log.log("lifecycle", `terminal-shutdown (${reason}): Bridge gestoppt`);
}

export async function resumeAfterFailedUpdate(context: LifecycleContext): Promise<void> {
  const { keys, operations, log } = context;
  await operations.shutdown;
  if (operations.isQuitting || !operations.shutdown) return;
  operations.shutdown = null;
  keys.resume();
  log.log("lifecycle", "Update nicht installiert — Bridge wird wieder gestartet");
  await autoStart(context);
}
