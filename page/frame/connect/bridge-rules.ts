import type { BridgeConnection, BridgeLifecycleState, BridgeStatusSnapshot } from "../../../src/page-api/types";

/** What the dialog says of the local bridge. */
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

/** An installed MetaTrader terminal that the bridge found. */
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

/** Whether the account has been switched off: it comes back only when it is linked again. */
export const isOff = ({ enabled, state }: BridgeConnection): boolean =>
  enabled === false || state === "disabled" || state === "stopped";

/** Whether the bridge serves this terminal already. Some bridges don't say the path: then the name decides. */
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

/** Text keys. */
export const connectionStateText = (state: string) =>
  `connectDialog.${STATE_TEXTS.get(state) ?? "bridgeStateNotFound"}`;

/** Of an account that the server may know from elsewhere, where a bridge's own words don't say more. */
export function accountStateText(state: string): string {
  if (state === "connected") return "connectDialog.desktopAccountConnected";
  const isConnecting = state === "connecting" || state === "starting";
  return isConnecting ? "connectDialog.desktopAccountConnecting" : "connectDialog.desktopAccountOffline";
}

export const scanStateText = (state = "") => `connectDialog.${SCAN_TEXTS.get(state) ?? "bridgeScanStateStopped"}`;

const FAILED_INSTALLS: readonly unknown[] = ["bundle_missing", "install_failed", "dir_not_found"];

/** MetaTrader 4 accounts that wait for the bridge's helper: those where it has to be copied by hand, and the others. */
export function waitingForHelper(connections: readonly BridgeConnection[]) {
  const waiting = connections.filter(({ platform, state }) => platform === "mt4" && state === "ea_required");
  return {
    failed: waiting.filter(({ eaNote }) => FAILED_INSTALLS.includes(eaNote)),
    others: waiting.filter(({ eaNote }) => !FAILED_INSTALLS.includes(eaNote)),
  };
}

export const errorMessageOf = (error: unknown): string =>
  error instanceof Error ? error.message : typeof error === "string" ? error : "unknown error";
