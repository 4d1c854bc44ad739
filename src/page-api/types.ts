/** The records that cross between host and page. They are copied on the way: no identity survives. */

export interface ApiFetchRequest {
  url: string;
  method?: string;
  /** A record is sent as JSON, a text as it is. */
  body?: unknown;
  headers?: Record<string, string>;
}

export interface ApiFetchResult {
  /** 0 when no response came; absent when the host refused to send the request. */
  status?: number;
  ok?: boolean;
  data?: unknown;
  /** The body when it is not in `data`. */
  text?: string | null;
  error?: string;
  /** When the server answered, by its own clock; in ms. */
  answeredAt?: number;
}

export interface AuthStatus {
  authenticated: boolean;
  /** Only of a signed-in user; null when the server did not tell. */
  userId?: string | null;
  /** Why the server could not be asked. */
  error?: string;
  /** Beside an error: whoever was signed in last still holds his session, as far as this computer knows. */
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
  /** Null for a tick that the server relayed. */
  time: number | null;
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
  /** A proxy lets nothing through before its user signs in there, and he has said no. */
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
  /** Only in the answer of the get channel. */
  activeVersion?: string | null;
}

export interface PositionsStreamEvent {
  art?: string;
  boerse: string;
  [more: string]: unknown;
}

/** What the server sent, or "opened" and "closed" of the line itself. */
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
  /** False in the tray and in the taskbar, which the page can't know by itself: there it goes on as in sight. */
  seen: boolean;
}

/** A key of the page's storage and its text; null for one that was removed. */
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

/** Who the whale service knows this device as; user and role are null until it was registered. */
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
  /** At most the content type. */
  headers: [string, string][];
  bodyB64: string;
}
