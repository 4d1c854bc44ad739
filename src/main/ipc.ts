/*
 * Connects the page's requests to the main process. `register` creates a registry that checks the
 * caller before each handler runs, and passes it to one function per area, which ties channels to
 * services, to shared objects such as the updaters, or to the bridge. Handlers return their value
 * directly, and a thrown error becomes `{ error }`; bridge mutations instead answer with a record
 * that has `ok`. Most services are taken out of `IpcServices` during registration, so they must be
 * in place before `register` is called, while the window is looked up again at each call.
 */
import { app, type BrowserWindow, type IpcMain, type IpcMainInvokeEvent, ipcMain, safeStorage } from "electron";
import { isOwnPage } from "../page-api/own-page";
import type { ApiFetchRequest, AuthStatus, BridgeKeyStatus, KeptText, LifecycleResult } from "../page-api/types";
import type { BridgeSubprocessManager } from "./bridge/bridge-subprocess";
import { PAGE_URL } from "./config";
import * as autostart from "./desktop/autostart";
import { isExternalLink } from "./desktop/external-link";
import { keptStorage } from "./desktop/kept-storage";
import type { Translate } from "./desktop/menu";
import { openOutside } from "./desktop/open-outside";
import { capture } from "./desktop/screenshot";
import { hide, toggleMaximize } from "./desktop/window";
import { setLanguage } from "./host-texts";
import { type CallBridge, createRegistry, type Registry } from "./ipc-registry";
import { tail } from "./log/logger";
import { messageOf } from "./log/message-of";
import { pruefeLokal } from "./selftest-local";
import { apiFetch } from "./server/api-bridge";
import type { LoginWindowResult, LogoutResult } from "./server/auth-window";
import type { MarketStreams } from "./server/market-stream";
import type { PositionsStroeme } from "./server/positions-strom";
import { askAgain } from "./server/proxy-login";
import { statusPoller } from "./server/status-poller";
import { bridgeUpdater } from "./updates/bridge-updater";
import { terminalUpdater } from "./updates/updater";
import { whaleFetch } from "./whale/whale-http";
import * as whaleStore from "./whale/whale-store";

/**
 * The services that the handlers use. If an optional service is missing, its handlers return an error or a default
 * value, such as null.
 */
export interface IpcServices {
  /**
   * A getter, because the window may not exist yet or may be gone when a request arrives. Callers
   * must handle null.
   */
  window: { get(): BrowserWindow | null };
  showWindow?: () => void;
  applyMenu?: (t: Translate) => void;
  bridge?: Pick<BridgeSubprocessManager, "getState" | "getRun" | "getLastStatus" | "isRunning" | "call">;
  startBridge?: () => Promise<LifecycleResult>;
  stopBridge?: () => Promise<LifecycleResult>;
  getKeyStatus?: () => BridgeKeyStatus | null;
  renewKey?: () => Promise<LifecycleResult>;
  cryptoStrom?: Pick<PositionsStroeme, "starte" | "stoppe">;
  /**
   * Required, like `auth`: the handlers call both without checking whether they exist.
   */
  marketStreams: Pick<MarketStreams, "start" | "stop">;
  refreshAdminRole?: () => void;
  auth: {
    checkAuthStatus: () => Promise<AuthStatus>;
    openLoginModal: (parent: BrowserWindow | null) => Promise<LoginWindowResult>;
    logout: () => Promise<LogoutResult>;
  };
}

/**
 * The answer to starting, stopping or renewing the key if that service is missing. It is an
 * ordinary result and not an error, so the page can read `reason`.
 */
const NO_LIFECYCLE: LifecycleResult = { ok: false, reason: "no_lifecycle" };

/** Registers a handler for every channel of the page API. */
export function register(services: IpcServices, ipc: Pick<IpcMain, "handle"> = ipcMain): void {
  // Because the function is async, a missing bridge gives a rejected promise and not a direct
  // throw. Bridge mutations turn it into `{ ok: false, error }`, and plain handlers into `{ error
  // }`.
  const callBridge: CallBridge = async (method, params) => {
    if (!services.bridge) throw new Error("bridge-subprocess not initialised");
    return services.bridge.call(method, params);
  };
  // Call `register` once per `ipc`, because Electron throws if a channel gets a second handler.
  const registry = createRegistry(ipc, isMainPage(services.window), callBridge);
  registerWindow(registry, services);
  registerShell(registry, services);
  registerServer(registry, services);
  registerBridge(registry, services, callBridge);
  registerWhale(registry);
}

/** Returns a check that accepts calls only from the program's own page, in the main frame of the main window. */
function isMainPage(mainWindow: IpcServices["window"]) {
  return ({ sender, senderFrame }: IpcMainInvokeEvent): boolean => {
    const window = mainWindow.get();
    // The order matters: a destroyed window's properties can't be read, so `isDestroyed` must be
    // asked before `webContents` is compared.
    if (!window || window.isDestroyed() || sender !== window.webContents) return false;
    // If the frame is already gone, `senderFrame` is null and `?.parent` gives undefined, which
    // isn't null, so the call is refused. An embedded frame has a parent and is refused too. The
    // address is checked at each call, because the same window can move on to a sign-in page.
    return senderFrame?.parent === null && isOwnPage(senderFrame.url, PAGE_URL);
  };
}

function registerWindow({ safeHandle }: Registry, { window, showWindow, applyMenu }: IpcServices): void {
  // Used for both closing and hiding, so the page's close button doesn't quit the program.
  const toTray = () => {
    hide();
    return true;
  };
  safeHandle("terminal:window:minimize", () => {
    window.get()?.minimize();
    return true;
  });
  safeHandle("terminal:window:toggle-maximize", toggleMaximize);
  safeHandle("terminal:window:close", toTray);
  safeHandle("terminal:window:hide-to-tray", toTray);
  safeHandle("terminal:window:show", () => {
    showWindow?.();
    return true;
  });
  safeHandle("terminal:app:version", () => app.getVersion());
  safeHandle("terminal:app:open-external", (address) => {
    // The address comes from the page and can be any value. If it is refused, nothing is opened
    // and the page gets false.
    if (!isExternalLink(address)) return false;
    openOutside(address);
    return true;
  });
  // Limits the number of lines to 1 to 200. Missing, non-numeric and zero values become 60,
  // because `||` replaces NaN and 0; -5 becomes 1, and 999 becomes 200.
  safeHandle("terminal:app:logs-tail", (lines) => tail(Math.min(200, Math.max(1, Number(lines) || 60))));
  safeHandle("terminal:storage:keep", (changed) => keptStorage.keep(changed as KeptText[]));
  safeHandle("terminal:screenshot:capture", (rect) => capture(window.get(), rect));
  safeHandle("terminal:menu:rebuild", (labels) => {
    // `typeof null` is also "object", so null needs its own check. Without a record of labels, the
    // language and the menu stay as they are, but the answer is still true.
    if (typeof labels === "object" && labels !== null) {
      setLanguage((labels as { language?: unknown }).language);
      // `||` instead of `??`, so that an empty label also falls back to its key and no menu entry
      // is left without text.
      applyMenu?.((key) => (labels as Record<string, string | undefined>)[key] || key);
    }
    return true;
  });
}

function registerShell({ safeHandle }: Registry, { bridge, cryptoStrom, marketStreams }: IpcServices): void {
  safeHandle("terminal:autostart:get", autostart.isEnabled);
  // Any value that isn't a boolean is answered with false and changes nothing. Without this check,
  // the text "false" would count as true.
  safeHandle("terminal:autostart:set", (on) => typeof on === "boolean" && autostart.setEnabled(on));
  safeHandle("terminal:status:get", () => statusPoller.getLast());
  safeHandle("terminal:status:refresh", () => {
    askAgain();
    return statusPoller.refresh();
  });
  safeHandle("terminal:updater:get", () => terminalUpdater.getStatus());
  safeHandle("terminal:updater:check", () => terminalUpdater.checkNow());
  safeHandle("terminal:updater:install", () => terminalUpdater.install());
  safeHandle("terminal:selftest:local", () =>
    pruefeLokal({
      // These are functions and not values, so the self-test reads the state at the moment it
      // runs. Without a bridge it gets "idle" and null.
      bridgeState: () => bridge?.getState() ?? "idle",
      bridgeVersion: () => bridge?.call("version") ?? null,
      statusLast: () => statusPoller.getLast(),
    }),
  );
  safeHandle("terminal:crypto:strom:start", (boerse) => {
    // If the page sends no text, starting uses a fixed default, but stopping passes null. The
    // answer tells whether the service exists, not whether a stream was started or stopped.
    cryptoStrom?.starte(typeof boerse === "string" ? boerse : "bitget");
    return cryptoStrom !== undefined;
  });
  safeHandle("terminal:crypto:strom:stop", (boerse) => {
    cryptoStrom?.stoppe(typeof boerse === "string" ? boerse : null);
    return cryptoStrom !== undefined;
  });
  safeHandle("terminal:market:stream-start", (instruments) => marketStreams.start(instruments));
  safeHandle("terminal:market:stream-stop", (instruments) => {
    marketStreams.stop(String(instruments));
    return true;
  });
}

function registerServer({ safeHandle }: Registry, { window, auth, stopBridge, refreshAdminRole }: IpcServices): void {
  safeHandle("terminal:api:fetch", (request) => apiFetch((request ?? {}) as ApiFetchRequest));
  safeHandle("terminal:api:check-auth", () => auth.checkAuthStatus());
  safeHandle("terminal:auth:login", async () => {
    // The window's own result isn't used. The page gets the sign-in status that is asked for
    // afterwards, so it doesn't matter how the window was closed.
    await auth.openLoginModal(window.get());
    const status = await auth.checkAuthStatus();
    if (status.authenticated) refreshAdminRole?.();
    return status;
  });
  safeHandle("terminal:auth:logout", async () => {
    // A refused sign-out is a result with `ok: false` and not a thrown error, so the role is still
    // refreshed and the bridge still stopped.
    const result = await auth.logout();
    refreshAdminRole?.();
    try {
      await stopBridge?.();
    } catch (failure) {
      // The failure is only logged. If it were passed on, the page would get `{ error }` instead
      // of the answer to the sign-out.
      console.warn("[ipc] logout: bridge stop failed:", messageOf(failure));
    }
    return result;
  });
}

function registerBridge(
  { safeHandle, bridgeMutation }: Registry,
  { bridge, startBridge, stopBridge, getKeyStatus, renewKey }: IpcServices,
  callBridge: CallBridge,
): void {
  // Without a bridge, spreading undefined adds nothing, so the answer is just `{ state: "idle" }`.
  safeHandle("terminal:bridge:get-state", () => ({ state: bridge?.getState() ?? "idle", ...bridge?.getRun() }));
  safeHandle("terminal:bridge:get-status", async () => {
    // Prefers the last known status, which needs no request. The bridge is asked only if there is
    // none yet and it is running; otherwise the answer is null.
    return bridge?.getLastStatus() ?? (bridge?.isRunning() ? await bridge.call("status") : null);
  });
  // This and `logs` return the bridge's plain result without the `ok` record, so the page must
  // look for `error` to notice a failure.
  safeHandle("terminal:bridge:version", () => callBridge("version"));
  safeHandle("terminal:bridge:logs", (params) => callBridge("logs", (params ?? {}) as Record<string, unknown>));
  // The second argument goes to the bridge unchanged. The spellings can differ: `history-deals` in
  // the channel is `history_deals` for the bridge.
  bridgeMutation("terminal:bridge:scan", "scan");
  bridgeMutation("terminal:bridge:connect", "connect");
  bridgeMutation("terminal:bridge:disconnect", "disconnect");
  bridgeMutation("terminal:bridge:reconnect", "reconnect");
  bridgeMutation("terminal:bridge:remove", "remove");
  bridgeMutation("terminal:bridge:symbols", "symbols");
  bridgeMutation("terminal:bridge:history", "history");
  bridgeMutation("terminal:bridge:history-deals", "history_deals");
  bridgeMutation("terminal:bridge:trade", "trade");
  bridgeMutation("terminal:bridge:tick", "tick");
  bridgeMutation("terminal:bridge:calc-margin", "calc_margin");
  bridgeMutation("terminal:bridge:subscribe-ticks", "subscribe_ticks");
  // `??` applies to the promise and not to its result, so the fallback is used when the service is
  // missing, not when it fails.
  safeHandle("terminal:bridge:start", () => startBridge?.() ?? NO_LIFECYCLE);
  safeHandle("terminal:bridge:stop", () => stopBridge?.() ?? NO_LIFECYCLE);
  safeHandle("terminal:bridge:update-get", () => bridgeUpdater.getUpdateStatus());
  safeHandle("terminal:bridge:key-status-get", () => getKeyStatus?.() ?? null);
  safeHandle("terminal:bridge:key-renew", () => renewKey?.() ?? NO_LIFECYCLE);
}

function registerWhale({ safeHandle }: Registry): void {
  // Asks for the folder at each call and not once during registration, so the handlers follow a
  // change made with `app.setPath`.
  const folder = () => app.getPath("userData");
  safeHandle("terminal:whale:status", () => whaleStore.status(safeStorage, folder()));
  // Only a literal `true` allows replacing. A missing argument or the text "true" counts as false.
  safeHandle("terminal:whale:key-erzeugen", (replaces) =>
    whaleStore.keyErzeugen(safeStorage, folder(), replaces === true),
  );
  safeHandle("terminal:whale:bootstrap-abschliessen", (userId, rolle) => {
    // The types are checked at run time because the page's arguments are unknown values. An empty
    // `userId` is refused, but an empty `rolle` is accepted. The error reaches the page as `{
    // error }`, before the store is called.
    if (typeof userId !== "string" || !userId || typeof rolle !== "string") {
      throw new Error("ungueltige Bootstrap-Identitaet");
    }
    return whaleStore.bootstrapAbschliessen(folder(), userId, rolle);
  });
  safeHandle("terminal:whale:sign", (bytes) => whaleStore.signiere(safeStorage, folder(), bytes));
  safeHandle("terminal:whale:fetch", (request) => whaleFetch(request));
}
