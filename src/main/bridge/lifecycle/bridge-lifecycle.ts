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
  /** Never fails; every later call joins the first. */
  beginTerminalShutdown(reason: "update" | "quit"): Promise<void>;
  /** The update for which the terminal shut down could not be installed: it runs on, and so does its bridge. */
  resumeAfterFailedUpdate(): Promise<void>;
}

/**
 * The one place that starts and stops the bridge. A request joins the same operation in flight and is refused by a
 * conflicting one.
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
