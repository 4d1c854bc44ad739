import type { BridgeConnection, BridgeLifecycleState, BridgeStatusSnapshot } from "../../../src/page-api/types";

/** The state of the local bridge program, as the dialog for linking accounts shows it. */
export type DerivedBridgeState = "unknown" | "starting" | "error" | "stopped" | "running_online" | "running_offline";

export function deriveBridgeState(
  process: BridgeLifecycleState | null,
  snapshot: BridgeStatusSnapshot | null,
): DerivedBridgeState {
  if (!process) return "unknown";
  if (process === "starting") return "starting";
  if (process === "crashed" || process === "error") return "error";
  if (process === "idle") return snapshot ? "stopped" : "unknown";
  return snapshot?.server?.state === "connected" ? "running_online" : "running_offline";
}

export const isRunning = (state: DerivedBridgeState) => state === "running_online" || state === "running_offline";

/** An installed MetaTrader terminal that the bridge has found. */
export interface ScannedTerminal {
  name: string;
  exe_path: string;
  state?: string;
}

export interface ScanResult {
  mt5: ScannedTerminal[];
  mt4: ScannedTerminal[];
}

export function scanResultFrom(result: unknown): ScanResult {
  const { mt5, mt4 } = (result ?? {}) as Partial<ScanResult>;
  return { mt5: Array.isArray(mt5) ? mt5 : [], mt4: Array.isArray(mt4) ? mt4 : [] };
}

export type TerminalPlatform = keyof ScanResult;

export const terminalKey = (platform: string, { exe_path }: { exe_path: string | undefined }) =>
  `${platform}::${exe_path}`;

/** Returns true if the account was switched off. Only linking the account again switches it on. */
export const isOff = ({ enabled, state }: BridgeConnection): boolean =>
  enabled === false || state === "disabled" || state === "stopped";

/** Returns true if the bridge already uses this terminal. Compares the names if the bridge doesn't report a path. */
export function isLinked(
  platform: TerminalPlatform,
  terminal: ScannedTerminal,
  connections: readonly BridgeConnection[],
): boolean {
  return connections.some(
    (connection) =>
      !isOff(connection) &&
      connection.platform === platform &&
      (connection.terminal_path
        ? connection.terminal_path === terminal.exe_path
        : (connection.label ?? "") === terminal.name),
  );
}

const STATE_TEXTS: ReadonlyMap<string, string> = new Map([
  ["connected", "bridgeStateConnected"],
  ["terminal_not_running", "bridgeStateTerminalNotRunning"],
  ["login_required", "bridgeStateLoginRequired"],
  ["ea_required", "bridgeStateEaRequired"],
  ["reconnecting", "bridgeStateReconnecting"],
  ["error", "bridgeStateError"],
  ["starting", "bridgeStateStarting"],
  ["disabled", "bridgeStateDisabled"],
  ["disconnected", "bridgeStateDisconnected"],
  ["stopped", "bridgeStateDisconnected"],
  ["running", "bridgeStateRunning"],
]);

const SCAN_TEXTS: ReadonlyMap<string, string> = new Map([
  ["found", "bridgeScanStateFound"],
  ["login_required", "bridgeScanStateLogin"],
  ["connected", "bridgeScanStateConnected"],
]);

/** Returns the text key for the state that the bridge reports. */
export const connectionStateText = (state: string) =>
  `connectDialog.${STATE_TEXTS.get(state) ?? "bridgeStateNotFound"}`;

/**
 * Returns the text key for the state of an account. Use this if the account may be connected through another computer,
 * because then the bridge's more detailed states aren't available.
 */
export function accountStateText(state: string): string {
  if (state === "connected") return "connectDialog.desktopAccountConnected";
  const isConnecting = state === "connecting" || state === "starting";
  return isConnecting ? "connectDialog.desktopAccountConnecting" : "connectDialog.desktopAccountOffline";
}

export const scanStateText = (state = "") => `connectDialog.${SCAN_TEXTS.get(state) ?? "bridgeScanStateStopped"}`;

const FAILED_INSTALLS: readonly unknown[] = ["bundle_missing", "install_failed", "dir_not_found"];

/**
 * Returns the MetaTrader 4 accounts that wait for the bridge's Expert Advisor. If an account is in `failed`, the user
 * must copy the Expert Advisor by hand.
 */
export function waitingForHelper(connections: readonly BridgeConnection[]) {
  const waiting = connections.filter(({ platform, state }) => platform === "mt4" && state === "ea_required");
  return {
    failed: waiting.filter(({ eaNote }) => FAILED_INSTALLS.includes(eaNote)),
    others: waiting.filter(({ eaNote }) => !FAILED_INSTALLS.includes(eaNote)),
  };
}

export const errorMessageOf = (error: unknown): string =>
  error instanceof Error ? error.message : typeof error === "string" ? error : "unknown error";
