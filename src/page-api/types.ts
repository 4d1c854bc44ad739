/** Data exchanged by the page and the main process. Objects are copied on the way, so don't compare references. */

export interface ApiFetchRequest {
  url: string;
  method?: string;
  /** An object is sent as JSON, a string unchanged. */
  body?: unknown;
  headers?: Record<string, string>;
}

export interface ApiFetchResult {
  /** 0 when no response came; absent when the main process refused to send the request. */
  status?: number;
  ok?: boolean;
  data?: unknown;
  /** The response body, if it isn't in `data`. */
  text?: string | null;
  error?: string;
  /** When the server answered, in ms by the server's clock. */
  answeredAt?: number;
}

export interface AuthStatus {
  authenticated: boolean;
  /**
   * Identifies the user on this computer, and never changes there. Usually, this is the first id or e-mail address by
   * which the server named the user. Only set for a signed-in user; null when the server didn't say who the user is.
   */
  userId?: string | null;
  /** Why the sign-in couldn't be checked. */
  error?: string;
  /** True if this computer still has the session cookie of the last user. Only set if `error` is set. */
  hasSession?: boolean;
}

export type BridgeCallResult<T = unknown> = { ok: true; result: T } | { ok: false; error: string };

export interface LifecycleResult {
  ok: boolean;
  reason?: string;
  error?: string;
  status?: number;
  alreadyRunning?: boolean;
  reused?: boolean;
  throttled?: boolean;
}

export type BridgeLifecycleState = "idle" | "starting" | "running" | "crashed" | "error";

export interface BridgeConnection {
  id: string;
  label: string;
  state: string;
  enabled: boolean;
  platform: string;
  terminal_path?: string;
  ea_update_pending?: boolean;
  eaNote?: string;
  [more: string]: unknown;
}

export interface BridgeStatusSnapshot {
  bridge?: { state?: string };
  server?: { state?: string };
  connections?: BridgeConnection[];
}

export interface BridgeLogEntry {
  level: "info" | "warn" | "error";
  message: string;
  timestamp: number;
}

export interface Tick {
  connection_id: string;
  symbol: string;
  bid: number;
  ask: number;
  /**
   * Null for a price that came through the server. Otherwise, the time as the bridge reports it, in any form. The page
   * only checks for null.
   */
  time: number | string | null;
}

export interface BridgePositionsEvent {
  connection_id: string;
  positions: Record<string, unknown>[];
}

export interface BridgeAccountEvent {
  connection_id: string;
  balance: number;
  equity: number;
  margin: number;
  freeMargin: number;
  profit: number;
  currency?: string;
}

export interface BridgeKeyStatus {
  ok: boolean;
  reason: string | null;
  status: number | null;
  quelle: "start" | "retry" | "repush";
  at: number;
  handlungNoetig: boolean;
  wiederholung: boolean;
}

export interface ServerBridgeConnection {
  id: string;
  broker: string;
  platform: string;
  label: string;
  status: string;
}

export interface ServerBridgeStatus {
  state: "unknown" | "logged_out" | "error" | "connected" | "waiting" | "offline" | "not_setup";
  online: boolean;
  connections: ServerBridgeConnection[];
  fetchedAt: number | null;
  message: string | null;
  /** True if a proxy requires a sign-in, and the user has declined. */
  isTurnedAway?: boolean;
}

export interface TerminalUpdateStatus {
  state: "idle" | "disabled" | "checking" | "available" | "downloading" | "verifying" | "ready" | "error";
  message?: string | null;
  version?: string | null;
  releaseNotes?: string | null;
  percent?: number | null;
  bytesPerSecond?: number | null;
  transferred?: number | null;
  total?: number | null;
}

export type UpdaterInstallResult = { ok: true; alreadyInProgress?: true } | { ok: false; error: string };

export interface BridgeUpdateStatus {
  phase: "idle" | "checking" | "downloading" | "verifying" | "installing" | "staged" | "updated" | "error";
  version?: string | null;
  percent?: number | null;
  message?: string | null;
  reason?: string;
  note?: string;
  /** Only set in the result of `getUpdateStatus`. */
  activeVersion?: string | null;
}

export interface PositionsStreamEvent {
  art?: string;
  boerse: string;
  [more: string]: unknown;
}

/** A message from the server. If `type` is "opened" or "closed", the event is about the connection itself. */
export interface MarketStreamEvent {
  type?: unknown;
  instruments: string;
  [more: string]: unknown;
}

export type SelfTestStatus = "ok" | "warn" | "fail" | "uebersprungen";

export interface LocalSelfTestRow {
  id: string;
  gruppe: "lokal";
  status: SelfTestStatus;
  detail: string;
  /** Text key of the advice; empty when the status is "ok". */
  hinweisKey: string;
  nameKey: string;
  nameSuffix: string;
}

export interface LocalSelfTestReport {
  /** ISO 8601, UTC */
  stand: string;
  gesamt: "ok" | "warn" | "fail";
  anzahl: Record<SelfTestStatus, number>;
  pruefungen: LocalSelfTestRow[];
}

export interface WindowState {
  maximized: boolean;
  /** False while the window is minimised or in the tray. `document.visibilityState` doesn't show this. */
  seen: boolean;
}

/** A key of the page's storage and its text; null if the key was removed. */
export type KeptText = [key: string, text: string | null];

export interface MenuCommand {
  id: string;
}

export interface CaptureRect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export type ScreenshotResult = { png: string; breite: number; hoehe: number } | { error: string };

export interface MtTradeCommand {
  connection_id: string;
  action: "buy" | "sell" | "close" | "modify";
  symbol?: string;
  volume?: number;
  ticket?: number | string;
  sl?: number;
  tp?: number;
  command_id: string;
}

export interface TickSubscription {
  connection_id: string;
  symbols: string[];
  priority: "active" | "watch";
  subscriber: string;
}

/** How the whale service identifies this device. `userId` and `rolle` are null until the device is registered. */
export interface WhaleIdentity {
  userId: string | null;
  geraetId: string;
  keyId: string;
  rolle: string | null;
}

export interface WhaleKeyStatus {
  verschluesselungVerfuegbar: boolean;
  schluesselVorhanden: boolean;
  publicKeyB64: string | null;
  identitaet: WhaleIdentity | null;
}

export interface WhaleNewKey {
  keyId: string;
  geraetId: string;
  publicKeyB64: string;
}

export interface WhaleHttpRequest {
  url: string;
  method: "GET" | "POST";
  headers: Record<string, string>;
  /** Null for GET. */
  bodyB64: string | null;
}

export interface WhaleHttpResponse {
  status: number;
  statusText: string;
  /** Contains at most the content type. */
  headers: [string, string][];
  bodyB64: string;
}
