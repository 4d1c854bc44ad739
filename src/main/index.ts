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
    // Nothing is waited for in a packaged build.
    if (LOCAL_SESSION) await takeLocalSession(LOCAL_SESSION);
    ready();
  });
  // Without this listener the shell would quit; the host lives on in the tray.
  app.on("window-all-closed", () => {});
  app.on("before-quit", quit.hold);
  app.on("will-quit", stopServices);
}

/** Nothing in here waits: every request handler must exist before the page sends its first request. */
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
  // Title bar and menus of the system, which would stay light where the user's other programs are.
  nativeTheme.themeSource = "dark";
  if (process.platform === "win32") app.setAppUserModelId("com.brantel.terminal");
  create({ startHidden: launchedFromAutostart() });
  startServices();
  // macOS may tell it of the launch itself, when there can be no window yet.
  app.on("activate", comeForward);
  // On macOS an update closes the windows before it lets the program quit, and waits for them.
  autoUpdater.on("before-quit-for-update", letClose);
  // Also at a quit that is held: once asked to end, the window closes for good.
  app.on("before-quit", () => {
    letClose();
    stopStreams();
  });
}

/** Whatever goes wrong, the process lives on, so that open positions can still be closed. */
function installCrashNet(): void {
  const report = (kind: string) => (failure: unknown) => {
    const text = (failure as Error | undefined)?.stack || messageOf(failure);
    if (error("fatal", `${kind}:`, text) === false) console.error(`[fatal] ${kind}:`, text);
  };
  process.on("uncaughtException", report("uncaughtException"));
  process.on("unhandledRejection", report("unhandledRejection"));
}

/** A data folder of its own, and with it a lock of its own, lets a second program run beside the normal one. */
function useOwnDataFolder(folder: string | undefined): void {
  if (!folder) return;
  try {
    mkdirSync(resolve(folder), { recursive: true });
    app.setPath("userData", resolve(folder));
  } catch {
    // The default folder serves too.
  }
}
