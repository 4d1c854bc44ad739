import type { AuthStatus, LifecycleResult } from "../../../page-api/types";
import { messageOf } from "../../log/message-of";
import { isUp, type LifecycleContext } from "./context";

export async function startIfSignedIn(context: LifecycleContext): Promise<LifecycleResult> {
  const { getManager, operations, log } = context;
  const manager = getManager();
  if (!manager) return { ok: false, reason: "no_bridge" };
  if (isUp(manager)) {
    log.log("lifecycle", `startBridgeIfAuthenticated: bereits ${manager.getState()}`);
    return { ok: true, alreadyRunning: true };
  }
  const hasEnded = operations.watchForEnd();
  let auth: AuthStatus;
  try {
    auth = await context.checkAuthStatus();
  } catch (error) {
    log.warn("lifecycle", "startBridgeIfAuthenticated: auth-check failed:", messageOf(error));
    return { ok: false, reason: "auth_check_failed", error: messageOf(error) };
  }
  log.log("lifecycle", `startBridgeIfAuthenticated: authenticated=${auth.authenticated}`);
  if (!auth.authenticated || hasEnded()) return { ok: false, reason: "not_authenticated" };
  context.refreshAdminRole();
  return startWithKey(context);
}

export async function startWithKey(context: LifecycleContext): Promise<LifecycleResult> {
  const { getManager, operations } = context;
  const reason = getManager() ? operations.refusal() : "no_bridge";
  return reason ? { ok: false, reason } : operations.start.run(() => startAndPushKey(context));
}

async function startAndPushKey({
  getManager,
  keys,
  triggerAfterLogin,
  log,
}: LifecycleContext): Promise<LifecycleResult> {
  try {
    await getManager()?.start();
    const pushed = await keys.handOver();
    log.log("lifecycle", "startBridgeWithAuth: pushBridgeKey →", { ok: pushed.ok, reason: pushed.reason });
    const { ok, reason = "key_push_failed", error, status } = pushed;
    if (!ok) return { ok, reason, error, status };
    attempt(triggerAfterLogin);
    return { ok: true };
  } catch (failure) {
    const error = messageOf(failure);
    log.error("lifecycle", "startBridgeWithAuth failed:", error);
    console.error("[bridge] start failed:", error);
    // The bridge manager retries the start by itself. Once the bridge is running, it needs its key, so hand the key
    // over then.
    keys.handOverLater();
    return { ok: false, reason: "start_failed", error };
  }
}

function attempt(run: () => void): void {
  try {
    run();
  } catch {
    // Ignore the error: it doesn't change the outcome of the bridge's start.
  }
}
