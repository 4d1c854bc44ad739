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
  /** Null before the ready step. */
  getManager: () => LifecycleManager | null;
  keys: BridgeKeys;
  checkAuthStatus: () => Promise<AuthStatus>;
  refreshAdminRole: () => void;
  /** `triggerAfterLogin` of the bridge updater. */
  triggerAfterLogin: () => void;
  log?: BridgeLog;
}

/** What every operation on the bridge works with. */
export interface LifecycleContext extends Required<BridgeLifecycleOptions> {
  operations: BridgeOperations;
}

export const isUp = (manager: LifecycleManager) => manager.isRunning() || manager.getState() === "starting";
