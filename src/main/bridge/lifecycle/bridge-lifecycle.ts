import type { LifecycleResult } from "../../../page-api/types";
import * as logger from "../../log/logger";
import { autoStart } from "./auto-start";
import type { BridgeLifecycleOptions, LifecycleContext } from "./context";
import { BridgeOperations } from "./operations";
import { startWithKey } from "./start";
import { stopCleanly } from "./stop";
import { beginShutdown, resumeAfterFailedUpdate } from "./terminal-shutdown";
import { restartForUpdate } from "./update-restart";

export interface BridgeLifecycle {
  autoStartBridgeWithRetry(): Promise<void>;
  startBridgeWithAuth(): Promise<LifecycleResult>;
  stopBridgeCleanly(): Promise<LifecycleResult>;
  restartBridgeForUpdate(version: string): Promise<LifecycleResult>;
  /**
   * Stops the bridge, because this program is about to exit. Never throws. Later calls return the first call's promise.
   */
  beginTerminalShutdown(reason: "update" | "quit"): Promise<void>;
  /**
   * Starts the bridge again. Call if `beginTerminalShutdown` was called for an update that then couldn't be installed.
   */
  resumeAfterFailedUpdate(): Promise<void>;
}

/**
 * Creates the functions that start and stop the bridge. Use only these functions, because they prevent conflicts: a
 * call joins the same operation if it is running, and is rejected during a conflicting one.
 */
export function createBridgeLifecycle(options: BridgeLifecycleOptions): BridgeLifecycle {
  const context: LifecycleContext = {
    ...options,
    log: options.log ?? logger,
    operations: new BridgeOperations(),
  };
  return {
    autoStartBridgeWithRetry: () => autoStart(context),
    startBridgeWithAuth: () => startWithKey(context),
    stopBridgeCleanly: () => stopCleanly(context),
    restartBridgeForUpdate: (version) => restartForUpdate(context, version),
    beginTerminalShutdown: (reason) => beginShutdown(context, reason),
    resumeAfterFailedUpdate: () => resumeAfterFailedUpdate(context),
  };
}
