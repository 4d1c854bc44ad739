import type { AuthStatus, BridgeLifecycleState, BridgeStatusSnapshot, LifecycleResult } from "../../page-api/types";
import type { BridgeKeys } from "../bridge-key/bridge-key";
import type { KeyStatusReporter } from "../bridge-key/bridge-key-status";
import type { BridgeLog } from "../log/bridge-log";
import * as logger from "../log/logger";
import { messageOf } from "../log/message-of";
import { within } from "../within";

const AUTO_START_WAITS_MS = [500, 3_000, 6_000, 12_000, 20_000, 30_000];
const START_PATIENCE_MS = 3_000;

export interface LifecycleManager {
  getState(): BridgeLifecycleState;
  isRunning(): boolean;
  getLastStatus(): BridgeStatusSnapshot | null;
  start(): Promise<void>;
  stop(): Promise<void>;
}

export interface BridgeLifecycleOptions {
  /** Null before the ready step. */
  getManager: () => LifecycleManager | null;
  keys: BridgeKeys;
  keyStatus: KeyStatusReporter;
  checkAuthStatus: () => Promise<AuthStatus>;
  refreshAdminRole: () => void;
  /** `triggerAfterLogin` of the bridge updater. */
  triggerAfterLogin: () => void;
  log?: BridgeLog;
}

export interface BridgeLifecycle {
  autoStartBridgeWithRetry(): Promise<void>;
  startBridgeIfAuthenticated(): Promise<LifecycleResult>;
  startBridgeWithAuth(): Promise<LifecycleResult>;
  stopBridgeCleanly(): Promise<LifecycleResult>;
  restartBridgeForUpdate(version: string): Promise<LifecycleResult>;
  /** Never fails; every later call joins the first. */
  beginTerminalShutdown(reason: "update" | "quit"): Promise<void>;
  /** The update for which the terminal shut down could not be installed: it runs on, and so does its bridge. */
  resumeAfterFailedUpdate(): Promise<void>;
}

/**
 * The one place that starts and stops the bridge. A request joins the same operation in flight and is refused by a
 * conflicting one. That rests on one habit: guards are read and records are set before the first wait.
 */
export function createBridgeLifecycle(options: BridgeLifecycleOptions): BridgeLifecycle {
  const { getManager, keys, keyStatus, log = logger } = options;
  const info = (...parts: unknown[]) => log.log("lifecycle", ...parts);
  const warn = (...parts: unknown[]) => log.warn("lifecycle", ...parts);

  let bridgeStartInflight: Promise<LifecycleResult> | null = null;
  let bridgeStopInflight: Promise<LifecycleResult> | null = null;
  let bridgeUpdateRestartInflight = false;
  let bridgeUpdateRestartPromise: Promise<LifecycleResult> | null = null;
  /** While it is set, nothing starts the bridge again. Only a failed update takes it back. */
  let terminalShutdownInflight: Promise<void> | null = null;
  let isQuitting = false;
  /** Raised by sign-out and shutdown; an update restart that finds it changed gives up. */
  let bridgeLifecycleGeneration = 0;

  const isUp = (manager: LifecycleManager) => manager.isRunning() || manager.getState() === "starting";

  function refusal(): string | null {
    if (!getManager()) return "no_bridge";
    if (terminalShutdownInflight) return "terminal_shutdown";
    if (bridgeStopInflight) return "stop_inflight";
    return bridgeUpdateRestartInflight ? "update_restart_inflight" : null;
  }

  async function autoStartBridgeWithRetry(): Promise<void> {
    const say = (text: string) => `autoStartBridgeWithRetry: ${text}`;
    const generation = bridgeLifecycleGeneration;
    for (const [index, wait] of AUTO_START_WAITS_MS.entries()) {
      await new Promise((resolve) => setTimeout(resolve, wait));
      const manager = getManager();
      // Whoever signed out meanwhile doesn't want the bridge back.
      if (!manager || generation !== bridgeLifecycleGeneration) return;
      if (isUp(manager)) {
        info(say("Bridge laeuft bereits - fertig."));
        return;
      }
      const attempt = index + 1;
      try {
        const result = await startBridgeIfAuthenticated();
        info(
          say(
            result.ok ? `Bridge gestartet nach Versuch ${attempt}` : `Versuch ${attempt} -> ${result.reason} (retry)`,
          ),
        );
        if (result.ok) return;
      } catch (error) {
        warn(say(`Versuch ${attempt} Fehler: ${messageOf(error)}`));
      }
    }
    // Prices go on to the maker's server after the computer restarted, before anybody signs in.
    const manager = getManager();
    if (!manager || isUp(manager) || refusal() || generation !== bridgeLifecycleGeneration) return;
    info(say("Tresor-Modus — starte Bridge ohne Login (Key aus dem Windows-Tresor, falls vorhanden)."));
    try {
      await manager.start();
      info(say("Bridge im Tresor-Modus gestartet."));
    } catch (error) {
      warn(say(`Tresor-Modus-Start fehlgeschlagen: ${messageOf(error)}`));
    }
  }

  async function startBridgeIfAuthenticated(): Promise<LifecycleResult> {
    const manager = getManager();
    if (!manager) return { ok: false, reason: "no_bridge" };
    if (isUp(manager)) {
      info(`startBridgeIfAuthenticated: bereits ${manager.getState()}`);
      return { ok: true, alreadyRunning: true };
    }
    const generation = bridgeLifecycleGeneration;
    let auth: AuthStatus;
    try {
      auth = await options.checkAuthStatus();
    } catch (error) {
      warn("startBridgeIfAuthenticated: auth-check failed:", messageOf(error));
      return { ok: false, reason: "auth_check_failed", error: messageOf(error) };
    }
    info(`startBridgeIfAuthenticated: authenticated=${auth.authenticated}`);
    const isSignedIn = auth.authenticated && generation === bridgeLifecycleGeneration;
    if (!isSignedIn) return { ok: false, reason: "not_authenticated" };
    options.refreshAdminRole();
    return startBridgeWithAuth();
  }

  function startBridgeWithAuth(): Promise<LifecycleResult> {
    const reason = refusal();
    if (reason) return Promise.resolve({ ok: false, reason });
    bridgeStartInflight ??= startAndPushKey().finally(() => {
      bridgeStartInflight = null;
    });
    return bridgeStartInflight;
  }

  async function startAndPushKey(): Promise<LifecycleResult> {
    try {
      await getManager()?.start();
      const pushed = await keys.pushBridgeKey();
      info("startBridgeWithAuth: pushBridgeKey →", { ok: pushed.ok, reason: pushed.reason });
      keyStatus.meldeKeyStatus(pushed, "start");
      if (!pushed.ok) {
        const reason = pushed.reason || "key_push_failed";
        keys.scheduleKeyRetry(reason);
        return { ok: false, reason, error: pushed.error, status: pushed.status };
      }
      attempt(options.triggerAfterLogin);
      return { ok: true };
    } catch (failure) {
      const error = messageOf(failure);
      log.error("lifecycle", "startBridgeWithAuth failed:", error);
      console.error("[bridge] start failed:", error);
      // The manager goes on trying. Whenever the bridge comes up, it needs a key.
      keys.scheduleKeyRetry("start_failed");
      return { ok: false, reason: "start_failed", error };
    }
  }

  function stopBridgeCleanly(): Promise<LifecycleResult> {
    const manager = getManager();
    if (!manager) return Promise.resolve({ ok: false, reason: "no_bridge" });
    if (bridgeStopInflight) return bridgeStopInflight;
    if (terminalShutdownInflight) {
      return terminalShutdownInflight.then(() => {
        keys.forgetKey();
        return { ok: true, reason: "terminal_shutdown" };
      });
    }
    bridgeLifecycleGeneration += 1;
    bridgeStopInflight = stopAndForgetKey(manager).finally(() => {
      bridgeStopInflight = null;
    });
    return bridgeStopInflight;
  }

  async function stopAndForgetKey(manager: LifecycleManager): Promise<LifecycleResult> {
    await startsEnd();
    keys.cancelKeyRetry();
    const failure = await manager.stop().then(() => null, messageOf);
    // A late push would store the key again.
    await keysEnd();
    keys.forgetKey();
    keys.cancelKeyRetry();
    return failure === null ? { ok: true } : { ok: false, reason: "stop_failed", error: failure };
  }

  /** A start may finish what it is doing, but one that hangs holds up neither a sign-out nor a quit. */
  async function startsEnd(): Promise<void> {
    if (bridgeStartInflight) await within(START_PATIENCE_MS, bridgeStartInflight).catch(ignore);
  }

  /** For a stopped bridge: what still waits for its key ends now, and nothing new begins. */
  async function keysEnd(): Promise<void> {
    keys.giveUp();
    await bridgeStartInflight?.catch(ignore);
    await keys.settled().catch(ignore);
  }

  function restartBridgeForUpdate(version: string): Promise<LifecycleResult> {
    const refuse = (reason: string) => Promise.resolve({ ok: false, reason });
    const reason = refusal();
    const manager = getManager();
    if (reason || !manager) return refuse(reason ?? "no_bridge");
    if (!manager.isRunning()) return refuse("not_running");
    if (bridgeStartInflight) return refuse("start_inflight");
    const isLive = manager.getLastStatus()?.connections?.some((connection) => connection.state === "connected");
    if (isLive) return refuse("busy_connections");

    // Set first: the manager's stop announces `idle` at once, and the page may answer that with a start.
    bridgeUpdateRestartInflight = true;
    bridgeUpdateRestartPromise = restartBridgeForUpdateInner(manager, version, bridgeLifecycleGeneration).finally(
      () => {
        bridgeUpdateRestartInflight = false;
        bridgeUpdateRestartPromise = null;
      },
    );
    return bridgeUpdateRestartPromise;
  }

  async function restartBridgeForUpdateInner(
    manager: LifecycleManager,
    version: string,
    generation: number,
  ): Promise<LifecycleResult> {
    const isOvertaken = () => generation !== bridgeLifecycleGeneration;
    const overtaken: LifecycleResult = { ok: false, reason: "stop_inflight" };
    console.log(`[bridge] graceful restart for update${version ? ` v${version}` : ""}`);
    try {
      await manager.stop();
      if (isOvertaken()) return overtaken;
      await manager.start();
    } catch (error) {
      // A sign-out that ended the start says nothing against the version.
      if (isOvertaken()) return overtaken;
      console.error("[bridge] restart for update failed:", messageOf(error));
      // The manager has put the failed version aside and takes the one below it.
      await manager.start().catch(ignore);
      if (!isOvertaken()) return { ok: false, reason: "restart_failed", error: messageOf(error) };
    }
    if (!isOvertaken()) return { ok: true };
    await manager.stop().catch(ignore);
    return overtaken;
  }

  function beginTerminalShutdown(reason: "update" | "quit"): Promise<void> {
    isQuitting ||= reason === "quit";
    if (terminalShutdownInflight) return terminalShutdownInflight;
    bridgeLifecycleGeneration += 1;
    keys.shutDown();
    terminalShutdownInflight = shutDown(reason);
    return terminalShutdownInflight;
  }

  async function shutDown(reason: string): Promise<void> {
    info(`terminal-shutdown (${reason}): Bridge wird gestoppt`);
    // Each is read when its turn comes. They hold the child's end, which a stop beside them would report too early.
    await startsEnd();
    await bridgeUpdateRestartPromise?.catch(ignore);
    await bridgeStopInflight?.catch(ignore);
    try {
      await getManager()?.stop();
    } catch (error) {
      console.error(`[bridge] stop before ${reason} failed:`, messageOf(error));
    }
    await keysEnd();
    info(`terminal-shutdown (${reason}): Bridge gestoppt`);
  }

  async function resumeAfterFailedUpdate(): Promise<void> {
    await terminalShutdownInflight;
    if (isQuitting || !terminalShutdownInflight) return;
    terminalShutdownInflight = null;
    keys.resume();
    info("Update nicht installiert — Bridge wird wieder gestartet");
    await autoStartBridgeWithRetry();
  }

  return {
    autoStartBridgeWithRetry,
    startBridgeIfAuthenticated,
    startBridgeWithAuth,
    stopBridgeCleanly,
    restartBridgeForUpdate,
    beginTerminalShutdown,
    resumeAfterFailedUpdate,
  };
}

const ignore = () => {};

function attempt(run: () => void): void {
  try {
    run();
  } catch {
    // A neighbour's failure must not change what happened to the bridge.
  }
}
