import { INVOKE_CHANNEL_NAMES, PUSH_CHANNEL_NAMES } from "./channels";
import { DEFAULT_SERVER_ORIGIN, SERVER_ORIGINS } from "./hosts";
import type { TerminalApi } from "./terminal";

const INVOKE_CHANNELS: ReadonlySet<string> = new Set(INVOKE_CHANNEL_NAMES);
const SUBSCRIBE_CHANNELS: ReadonlySet<string> = new Set(PUSH_CHANNEL_NAMES);

type Listener = (event: unknown, payload: unknown) => void;

/** The part of `ipcRenderer` that the page API needs. */
export interface Messaging {
  // biome-ignore lint/suspicious/noExplicitAny: TerminalApi declares the types of the results.
  invoke(channel: string, ...args: unknown[]): Promise<any>;
  on(channel: string, listener: Listener): unknown;
  removeListener(channel: string, listener: Listener): unknown;
}

/** Creates the object `terminal`. The page can't reach the messaging functions themselves through this object. */
export function createTerminal(messaging: Messaging, argv: readonly string[], platform: string): TerminalApi {
  const ask = (channel: string) => () => safeInvoke(messaging, channel, []);
  const ask1 = (channel: string) => (arg?: unknown) => safeInvoke(messaging, channel, [arg]);
  const on = (channel: string) => (callback: unknown) => subscribe(messaging, channel, callback);

  return {
    platform,
    window: {
      minimize: ask("terminal:window:minimize"),
      toggleMaximize: ask("terminal:window:toggle-maximize"),
      close: ask("terminal:window:close"),
      hideToTray: ask("terminal:window:hide-to-tray"),
      show: ask("terminal:window:show"),
      onState: on("terminal:window:state"),
    },
    app: {
      getVersion: ask("terminal:app:version"),
      openExternal: ask1("terminal:app:open-external"),
      appUrl: appUrlFrom(argv),
      logsTail: ask1("terminal:app:logs-tail"),
    },
    storage: { keep: ask1("terminal:storage:keep") },
    screenshot: { capture: ask1("terminal:screenshot:capture") },
    selftest: { local: ask("terminal:selftest:local") },
    cryptoStrom: {
      start: ask1("terminal:crypto:strom:start"),
      stop: ask1("terminal:crypto:strom:stop"),
      onEreignis: on("terminal:crypto:strom"),
    },
    marketStream: {
      start: ask1("terminal:market:stream-start"),
      stop: ask1("terminal:market:stream-stop"),
      onEvent: on("terminal:market:stream-event"),
    },
    autostart: { get: ask("terminal:autostart:get"), set: ask1("terminal:autostart:set") },
    status: {
      get: ask("terminal:status:get"),
      refresh: ask("terminal:status:refresh"),
      onUpdate: on("terminal:status:update"),
    },
    updater: {
      get: ask("terminal:updater:get"),
      check: ask("terminal:updater:check"),
      install: ask("terminal:updater:install"),
      onStatus: on("terminal:updater:status"),
    },
    api: { fetch: ask1("terminal:api:fetch"), checkAuth: ask("terminal:api:check-auth") },
    auth: { login: ask("terminal:auth:login"), logout: ask("terminal:auth:logout") },
    menu: { rebuild: ask1("terminal:menu:rebuild"), onCommand: on("terminal:menu:command") },
    bridge: {
      getState: ask("terminal:bridge:get-state"),
      getStatus: ask("terminal:bridge:get-status"),
      version: ask("terminal:bridge:version"),
      scan: ask("terminal:bridge:scan"),
      connect: ask1("terminal:bridge:connect"),
      disconnect: ask1("terminal:bridge:disconnect"),
      reconnect: ask1("terminal:bridge:reconnect"),
      remove: ask1("terminal:bridge:remove"),
      symbols: ask1("terminal:bridge:symbols"),
      history: ask1("terminal:bridge:history"),
      historyDeals: ask1("terminal:bridge:history-deals"),
      trade: ask1("terminal:bridge:trade"),
      tick: ask1("terminal:bridge:tick"),
      calcMargin: ask1("terminal:bridge:calc-margin"),
      subscribeTicks: ask1("terminal:bridge:subscribe-ticks"),
      logs: ask1("terminal:bridge:logs"),
      start: ask("terminal:bridge:start"),
      stop: ask("terminal:bridge:stop"),
      getUpdateStatus: ask("terminal:bridge:update-get"),
      keyStatus: ask("terminal:bridge:key-status-get"),
      renewKey: ask("terminal:bridge:key-renew"),
      onStatus: on("terminal:bridge:status"),
      onState: on("terminal:bridge:state"),
      onLog: on("terminal:bridge:log"),
      onTick: on("terminal:bridge:tick-event"),
      onPositions: on("terminal:bridge:positions-event"),
      onAccount: on("terminal:bridge:account-event"),
      onUpdateStatus: on("terminal:bridge:update-status"),
      onKeyStatus: on("terminal:bridge:key-status"),
    },
    whale: {
      status: ask("terminal:whale:status"),
      keyErzeugen: ask1("terminal:whale:key-erzeugen"),
      bootstrapAbschliessen: (userId, rolle) =>
        safeInvoke(messaging, "terminal:whale:bootstrap-abschliessen", [userId, rolle]),
      sign: ask1("terminal:whale:sign"),
      fetch: ask1("terminal:whale:fetch"),
    },
  };
}

const APP_URL_SWITCH = "--brantel-app-url=";

function appUrlFrom(argv: readonly string[]): string {
  const value = argv.find((arg) => arg.startsWith(APP_URL_SWITCH))?.slice(APP_URL_SWITCH.length) ?? "";
  return SERVER_ORIGINS.includes(value) ? value : DEFAULT_SERVER_ORIGIN;
}

function safeInvoke(messaging: Messaging, channel: string, args: unknown[]) {
  if (!INVOKE_CHANNELS.has(channel)) return Promise.reject(new Error("channel not allowed"));
  return messaging.invoke(channel, ...args);
}

function subscribe(messaging: Messaging, channel: string, callback: unknown): () => void {
  if (!SUBSCRIBE_CHANNELS.has(channel) || typeof callback !== "function") return () => {};
  // Create a new listener for each subscription, so that the same callback can be registered twice.
  const listener: Listener = (_event, payload) => {
    try {
      callback(payload);
    } catch {
      // An error in one view must not stop the other listeners.
    }
  };
  messaging.on(channel, listener);
  return () => void messaging.removeListener(channel, listener);
}
