import type * as T from "./types";

type Params = Record<string, unknown>;
type Unsubscribe = () => void;
type On<P> = (callback: (payload: P) => void) => Unsubscribe;

/** The object `window.terminal`, the page's only way to reach the main process. */
export interface TerminalApi {
  readonly platform: string;
  readonly window: {
    minimize(): Promise<true>;
    toggleMaximize(): Promise<boolean>;
    close(): Promise<true>;
    hideToTray(): Promise<true>;
    /** Brings the window to the front, even if it is minimised or in the tray. */
    show(): Promise<true>;
    onState: On<T.WindowState>;
  };
  readonly app: {
    getVersion(): Promise<string>;
    openExternal(address: string): Promise<boolean>;
    readonly appUrl: string;
    logsTail(lines?: number): Promise<string[]>;
  };
  readonly storage: {
    /** Updates the main process's copy of the page's storage. Resolves to true once the whole copy is on the disk. */
    keep(changed: readonly T.KeptText[]): Promise<boolean>;
  };
  readonly screenshot: { capture(rect: T.CaptureRect): Promise<T.ScreenshotResult> };
  readonly selftest: { local(): Promise<T.LocalSelfTestReport> };
  readonly cryptoStrom: {
    start(boerse?: string): Promise<boolean>;
    stop(boerse?: string): Promise<boolean>;
    onEreignis: On<T.PositionsStreamEvent>;
  };
  /** Prices from the server. `instruments` is a comma-separated list of the server's instrument ids. */
  readonly marketStream: {
    start(instruments: string): Promise<boolean>;
    stop(instruments: string): Promise<true>;
    onEvent: On<T.MarketStreamEvent>;
  };
  readonly autostart: { get(): Promise<boolean>; set(on: boolean): Promise<boolean> };
  readonly status: {
    get(): Promise<T.ServerBridgeStatus>;
    /** Call only when the user asks: a proxy may then request a password again, even if the user declined before. */
    refresh(): Promise<T.ServerBridgeStatus>;
    onUpdate: On<T.ServerBridgeStatus>;
  };
  readonly updater: {
    get(): Promise<T.TerminalUpdateStatus>;
    check(): Promise<T.TerminalUpdateStatus>;
    install(): Promise<T.UpdaterInstallResult>;
    onStatus: On<T.TerminalUpdateStatus>;
  };
  readonly api: {
    fetch(request: T.ApiFetchRequest): Promise<T.ApiFetchResult>;
    checkAuth(): Promise<T.AuthStatus>;
  };
  readonly auth: {
    login(): Promise<T.AuthStatus>;
    logout(): Promise<{ ok: boolean; error?: string }>;
  };
  readonly menu: {
    /** `labels` contains the menu's texts by their keys. */
    rebuild(labels: Record<string, string>): Promise<true>;
    onCommand: On<T.MenuCommand>;
  };
  readonly bridge: {
    /** `run` is the id of the latest bridge process. `hasOthers` is true if an earlier process may still be running. */
    getState(): Promise<{ state: T.BridgeLifecycleState; run?: string; hasOthers?: boolean }>;
    getStatus(): Promise<T.BridgeStatusSnapshot | null>;
    version(): Promise<unknown>;
    scan(): Promise<T.BridgeCallResult>;
    connect(params: Params): Promise<T.BridgeCallResult>;
    disconnect(params: Params): Promise<T.BridgeCallResult>;
    reconnect(params: Params): Promise<T.BridgeCallResult>;
    remove(params: Params): Promise<T.BridgeCallResult>;
    symbols(params: Params): Promise<T.BridgeCallResult>;
    history(params: Params): Promise<T.BridgeCallResult>;
    historyDeals(params: Params): Promise<T.BridgeCallResult>;
    trade(command: T.MtTradeCommand): Promise<T.BridgeCallResult>;
    tick(params: Params): Promise<T.BridgeCallResult>;
    calcMargin(params: Params): Promise<T.BridgeCallResult>;
    subscribeTicks(subscription: T.TickSubscription): Promise<T.BridgeCallResult>;
    logs(params?: Params): Promise<unknown>;
    start(): Promise<T.LifecycleResult>;
    stop(): Promise<T.LifecycleResult>;
    getUpdateStatus(): Promise<T.BridgeUpdateStatus>;
    keyStatus(): Promise<T.BridgeKeyStatus | null>;
    /** Replaces a bridge key that the server refuses. Call only when the user asks for a new key. */
    renewKey(): Promise<T.LifecycleResult>;
    onStatus: On<T.BridgeStatusSnapshot>;
    onState: On<T.BridgeLifecycleState>;
    onLog: On<T.BridgeLogEntry>;
    onTick: On<T.Tick>;
    onPositions: On<T.BridgePositionsEvent>;
    onAccount: On<T.BridgeAccountEvent>;
    onUpdateStatus: On<T.BridgeUpdateStatus>;
    onKeyStatus: On<T.BridgeKeyStatus>;
  };
  readonly whale: {
    status(): Promise<T.WhaleKeyStatus>;
    /** If `replaces` is true, the new key may replace an unusable key. Use this only if the user has agreed. */
    keyErzeugen(replaces?: boolean): Promise<T.WhaleNewKey>;
    bootstrapAbschliessen(userId: string, rolle: string): Promise<T.WhaleIdentity>;
    sign(bytesB64: string): Promise<string>;
    fetch(request: T.WhaleHttpRequest): Promise<T.WhaleHttpResponse>;
  };
}

declare global {
  interface Window {
    /** Undefined when the page runs outside the program. */
    terminal?: TerminalApi;
  }
}
