import type { LifecycleResult } from "../../../page-api/types";
import { messageOf } from "../../log/message-of";
import type { LifecycleContext, LifecycleManager } from "./context";

/** Restarts the bridge with the newest version, unless that would interrupt a connected account. */
export async function restartForUpdate(context: LifecycleContext, version: string): Promise<LifecycleResult> {
  const { getManager, operations } = context;
  const manager = getManager();
  if (!manager) return { ok: false, reason: "no_bridge" };
  const reason = operations.refusal() ?? obstacle(context, manager);
  if (reason) return { ok: false, reason };
  return operations.updateRestart.run(() => restart(manager, version, operations.watchForEnd()));
}

function obstacle({ operations }: LifecycleContext, manager: LifecycleManager): string | null {
  if (!manager.isRunning()) return "not_running";
  if (operations.start.isRunning) return "start_inflight";
  const isLive = manager.getLastStatus()?.connections?.some(({ state }) => state === "connected");
  return isLive ? "busy_connections" : null;
}

async function restart(manager: LifecycleManager, version: string, hasEnded: () => boolean): Promise<LifecycleResult> {
  const overtaken: LifecycleResult = { ok: false, reason: "stop_inflight" };
  console.log(`[bridge] graceful restart for update${version ? ` v${version}` : ""}`);
  try {
    await manager.stop();
    if (hasEnded()) return overtaken;
    await manager.start();
  } catch (error) {
    // If a sign-out or a shutdown has begun, the start failed for this reason, not because of the new version.
    if (hasEnded()) return overtaken;
    console.error("[bridge] restart for update failed:", messageOf(error));
    // The manager no longer uses the failed version, so this starts the version before it.
    await manager.start().catch(() => {});
    if (!hasEnded()) return { ok: false, reason: "restart_failed", error: messageOf(error) };
  }
  if (!hasEnded()) return { ok: true };
  await manager.stop().catch(() => {});
  return overtaken;
}
