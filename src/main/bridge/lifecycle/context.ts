import type { AuthStatus, BridgeLifecycleState, BridgeStatusSnapshot } from "../../../page-api/types";
import type { BridgeKeys } from "../../bridge-key/bridge-key";
import type { BridgeLog } from "../../log/bridge-log";
import type { BridgeOperations } from "./operations";

export interface LifecycleManager {
  getState(): BridgeLifecycleState;
  isRunning(): boolean;
  getLastStatus(): BridgeStatusSnapshot | null;
  start(): Promise<void>;
  stop(): Promise<void>;
}

export interface BridgeLifecycleOptions {
  /** Returns null until the app is ready. */
  getManager: () => LifecycleManager | null;
  keys: BridgeKeys;
  checkAuthStatus: () => Promise<AuthStatus>;
  refreshAdminRole: () => void;
  /**
   * Call when the bridge was started for a signed-in user. Makes the bridge updater look for a newer bridge version.
   */
  triggerAfterLogin: () => void;
  log?: BridgeLog;
}

export interface LifecycleContext extends Required<BridgeLifecycleOptions> {
  operations: BridgeOperations;
}

export const isUp = (manager: LifecycleManager) => manager.isRunning() || manager.getState() === "starting";
