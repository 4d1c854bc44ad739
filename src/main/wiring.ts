import { app } from "electron";
import type { AuthStatus } from "../page-api/types";
import { spawnStandaloneDetached } from "./bridge/bridge-standalone";
import { BridgeSubprocessManager } from "./bridge/bridge-subprocess";
import { createBridgeLifecycle } from "./bridge/lifecycle/bridge-lifecycle";
import { wireManager } from "./bridge/manager-events";
import { createBridgeKeys } from "./bridge-key/bridge-key";
import { createKeyStatusReporter } from "./bridge-key/bridge-key-status";
import { createBroadcast } from "./broadcast";
import { startOnceEnded } from "./desktop/app-image";
import { argumentsOfUser } from "./desktop/autostart";
import * as menu from "./desktop/menu";
import { storePage } from "./desktop/page-storage";
import { createQuit } from "./desktop/quit";
import * as tray from "./desktop/tray";
import * as mainWindow from "./desktop/window";
import { register } from "./ipc";
import { messageOf } from "./log/message-of";
import { createAdminRole } from "./server/admin-role";
import { checkAuthStatus, internalApiFetch, SESSION_URL } from "./server/api-bridge";
import { finishLogout, logout, openLoginModal } from "./server/auth-window";
import { MarketStreams } from "./server/market-stream";
import { PositionsStroeme } from "./server/positions-strom";
import { statusPoller } from "./server/status-poller";
import { bridgeUpdater } from "./updates/bridge-updater";
import { bridgeVersions } from "./updates/bridge-versions";
import { terminalUpdater } from "./updates/updater";

let bridge: BridgeSubprocessManager | null = null;

const broadcast = createBroadcast(mainWindow.get);
const cryptoStrom = new PositionsStroeme(broadcast);
const marketStreams = new MarketStreams(broadcast);
const adminRole = createAdminRole(internalApiFetch, menu.setAdmin);
const keyStatus = createKeyStatusReporter((status) => {
  broadcast("terminal:bridge:key-status", status);
  tray.updateKey(status);
});
const keys = createBridgeKeys({ getManager: () => bridge, internalApiFetch, status: keyStatus });
const lifecycle = createBridgeLifecycle({
  getManager: () => bridge,
  keys,
  checkAuthStatus: checkAuth,
  refreshAdminRole: adminRole.refresh,
  triggerAfterLogin: () => bridgeUpdater.triggerAfterLogin(),
});

/**
 * The sign-in status, requested while the page still loads, so that the page's first view needn't wait for the server.
 */
let firstAuthStatus: Promise<AuthStatus> | null = null;

/**
 * How often the terminal asks who is signed in. Some servers renew a session only then, and would otherwise end it while
 * the terminal runs for weeks.
 */
const SESSION_RENEWAL_MS = 6 * 3_600_000;
let sessionRenewal: NodeJS.Timeout | undefined;

/** Creates and connects all services without any wait, so that all handlers exist before the page's first request. */
export function startServices(): void {
  firstAuthStatus = checkAuth();
  sessionRenewal = setInterval(() => void internalApiFetch({ url: SESSION_URL }), SESSION_RENEWAL_MS);
  const applyMenu = (t?: menu.Translate) => menu.apply(mainWindow.get, t);
  applyMenu();
  tray.init({
    onShow: comeForward,
    onQuit: () => {
      mainWindow.letClose();
      app.quit();
    },
  });
  adminRole.start();
  statusPoller.onUpdate((status) => broadcast("terminal:status:update", status));
  statusPoller.start();
  terminalUpdater.onStatus((status) => broadcast("terminal:updater:status", status));
  terminalUpdater.init();

  bridge = new BridgeSubprocessManager();
  terminalUpdater.setBeforeInstall(async () => {
    await lifecycle.beginTerminalShutdown("update");
    // Store the page's data last, because the user may go on working until the installer runs.
    await storePage(mainWindow.get());
  }, lifecycle.resumeAfterFailedUpdate);
  wireManager(bridge, {
    broadcast,
    updateTray: tray.update,
    keys,
    recordRunningVersion: (version) => bridgeVersions.recordRunningVersion(version),
  });
  bridgeUpdater.init({
    getManager: () => bridge,
    isTerminalUpdateReady: () => terminalUpdater.getStatus().state === "ready",
    requestRestart: lifecycle.restartBridgeForUpdate,
    broadcast: (status) => broadcast("terminal:bridge:update-status", status),
  });
  lifecycle.autoStartBridgeWithRetry().catch((failure) => {
    console.error("[bridge] auto-start retry loop error:", messageOf(failure));
  });

  register({
    window: mainWindow,
    showWindow: comeForward,
    applyMenu,
    bridge,
    startBridge: lifecycle.startBridgeWithAuth,
    stopBridge: lifecycle.stopBridgeCleanly,
    getKeyStatus: keyStatus.getKeyStatus,
    renewKey: keys.renewKey,
    cryptoStrom,
    marketStreams,
    refreshAdminRole: adminRole.refresh,
    auth: {
      checkAuthStatus: () => takeFirstAuthStatus() ?? checkAuth(),
      openLoginModal: (parent) => {
        takeFirstAuthStatus();
        keys.noteSignIn();
        return openLoginModal(parent);
      },
      logout,
    },
  });
}

export const quit = createQuit({
  hasBridge: () => bridge !== null,
  storePage: async () => {
    // Hide the window first, because changes that the user makes from now on would be lost.
    mainWindow.hide();
    if (await finishLogout()) await keys.forgetKey();
    await storePage(mainWindow.get());
  },
  shutDownBridge: () => lifecycle.beginTerminalShutdown("quit"),
  killBridge: () => bridge?.kill(),
  isQuittingForUpdate: () => terminalUpdater.isQuittingForUpdate(),
  isInstallerCalled: () => terminalUpdater.isInstallerCalled(),
  spawnStandalone: () => spawnStandaloneDetached({ installerFollows: terminalUpdater.installsAtQuit() }),
  quit: () => app.quit(),
  relaunch: () => {
    if (terminalUpdater.restartByInstaller()) return;
    // Wait until the program has quit, because an update can change the name of the AppImage up to the end.
    app.once("quit", () => {
      const { APPIMAGE: image } = process.env;
      if (image) startOnceEnded(image, argumentsOfUser());
      else app.relaunch({ args: argumentsOfUser() });
    });
  },
});

/**
 * Shows the main window. If the program is already quitting, starts it again after the quit instead, because changes
 * that the user makes in the window now would no longer be stored.
 */
export function comeForward(): void {
  if (!quit.takeSecondStart()) mainWindow.showOrFocus();
}

/**
 * Stops the data streams. Call this at the start of a quit, even if the quit is delayed, because nobody needs the
 * streams any more.
 */
export function stopStreams(): void {
  cryptoStrom.stoppe();
  marketStreams.stop();
}

export function stopServices(): void {
  clearInterval(sessionRenewal);
  statusPoller.stop();
  adminRole.stop();
  terminalUpdater.dispose();
  bridgeUpdater.dispose();
  tray.dispose();
}

/**
 * Returns the sign-in status that was requested at the program's start. Returns it only once, because a page that is
 * loaded again must get the current status.
 */
function takeFirstAuthStatus(): Promise<AuthStatus> | null {
  const status = firstAuthStatus;
  firstAuthStatus = null;
  return status;
}

/** Checks the sign-in status, and tells `keys` which user is signed in, because each bridge key belongs to one user. */
async function checkAuth(): Promise<AuthStatus> {
  const status = await checkAuthStatus();
  keys.noteAuthStatus(status);
  return status;
}
