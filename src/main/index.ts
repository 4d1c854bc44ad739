import { mkdirSync } from "node:fs";
import { resolve } from "node:path";
import { app, autoUpdater, nativeTheme } from "electron";
import { launchedFromAutostart } from "./desktop/autostart";
import { letPageReadExchanges } from "./desktop/exchange-answers";
import { endDefaultMenu } from "./desktop/menu";
import { announcePageProtocol, servePage } from "./desktop/page-protocol";
import { applySessionHardening } from "./desktop/security";
import { create, letClose } from "./desktop/window";
import { error, init, log } from "./log/logger";
import { messageOf } from "./log/message-of";
import { liftConnectionLimit } from "./server/http-exchange";
import { LOCAL_SESSION, takeLocalSession } from "./server/local-session";
import { answerProxies } from "./server/proxy-login";
import { comeForward, quit, startServices, stopServices, stopStreams } from "./wiring";

installCrashNet();
useOwnDataFolder(process.env.BRANTEL_USERDATA);
announcePageProtocol();
liftConnectionLimit();
endDefaultMenu();
if (app.requestSingleInstanceLock()) bootstrap();
else app.quit();

function bootstrap(): void {
  app.on("second-instance", comeForward);
  app.on("web-contents-created", (_event, contents) => {
    contents.on("will-attach-webview", (event) => event.preventDefault());
  });
  app.once("ready", async () => {
    // `LOCAL_SESSION` is only set in a development build that uses local test servers.
    if (LOCAL_SESSION) await takeLocalSession(LOCAL_SESSION);
    ready();
  });
  // Without this listener, Electron would quit the program, but the program must keep running in the tray.
  app.on("window-all-closed", () => {});
  app.on("before-quit", quit.hold);
  app.on("will-quit", stopServices);
}

/** Runs without any wait, because every request handler must exist before the page sends its first request. */
function ready(): void {
  init();
  log(
    "app",
    `whenReady — v${app.getVersion()} platform=${process.platform} packaged=${app.isPackaged} resourcesPath=${process.resourcesPath}`,
  );
  answerProxies();
  applySessionHardening();
  letPageReadExchanges();
  servePage();
  // Use dark title bars and menus even if the system's theme is light, because the page is dark by default.
  nativeTheme.themeSource = "dark";
  if (process.platform === "win32") app.setAppUserModelId("com.brantel.terminal");
  create({ startHidden: launchedFromAutostart() });
  startServices();
  // Register this only now that the window exists, because macOS may already send this event for the launch itself.
  app.on("activate", comeForward);
  // On macOS, an update closes the windows and waits until they are closed. So let the main window close.
  autoUpdater.on("before-quit-for-update", letClose);
  // When the user quits, closing the main window must no longer hide it in the tray, and the data streams aren't needed
  // any more. Don't wait for `quit.hold`, which may delay the quit.
  app.on("before-quit", () => {
    letClose();
    stopStreams();
  });
}

/** Logs unexpected errors instead of ending the process, so that the user can still close open positions. */
function installCrashNet(): void {
  const report = (kind: string) => (failure: unknown) => {
    const text = (failure as Error | undefined)?.stack || messageOf(failure);
    if (error("fatal", `${kind}:`, text) === false) console.error(`[fatal] ${kind}:`, text);
  };
  process.on("uncaughtException", report("uncaughtException"));
  process.on("unhandledRejection", report("unhandledRejection"));
}

/**
 * Sets another data folder. This also makes it possible to run two terminals at the same time, because the lock against
 * a second start is in the data folder.
 */
function useOwnDataFolder(folder: string | undefined): void {
  if (!folder) return;
  try {
    mkdirSync(resolve(folder), { recursive: true });
    app.setPath("userData", resolve(folder));
  } catch {
    // Ignore the error, and use the default folder.
  }
}
