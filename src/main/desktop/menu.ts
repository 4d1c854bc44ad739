import { join } from "node:path";
import { app, type BrowserWindow, dialog, Menu, shell } from "electron";
import type { PushChannel } from "../../page-api/channels";
import type { MenuCommand } from "../../page-api/types";
import { ABOUT, APP_URL, PAGE_FOLDER, SUPPORT_ADDRESS } from "../config";
import { openLogDir } from "../log/logger";
import { plainLabel } from "./menu-label";
import { type MenuActions, menuTemplate } from "./menu-template";
import { openOutside } from "./open-outside";

export type Translate = (key: string) => string;
type GetWindow = () => BrowserWindow | null;

let adminVisible = false;
let applied: { getWindow: GetWindow; t: Translate } | null = null;

/** Builds the menu bar. Without `t`, the labels are the text keys, until the page sends its texts. */
export function apply(getWindow: GetWindow, t: Translate = (key) => key): void {
  applied = { getWindow, t };
  const menu = Menu.buildFromTemplate(menuTemplate(t, actionsFor(getWindow, t), adminVisible));
  if (process.platform === "darwin") Menu.setApplicationMenu(menu);
  else getWindow()?.setMenu(menu);
}

/** Returns a label of the menu bar, for use in other menus. */
export const menuLabel = (name: string) => plainLabel(applied ? applied.t(`menu.${name}`) : name);

/** Removes Electron's default menu, which every window would get otherwise. Call before the app is ready. */
export const endDefaultMenu = (): void => Menu.setApplicationMenu(null);

/** Shows or hides the link to the admin page. This is no protection: the server checks the user's role itself. */
export function setAdmin(value: unknown): void {
  if (adminVisible === (value === true)) return;
  adminVisible = value === true;
  if (applied) apply(applied.getWindow, applied.t);
}

function actionsFor(getWindow: GetWindow, t: Translate): MenuActions {
  const feedback = `${APP_URL}/feedback?quelle=terminal&version=${encodeURIComponent(app.getVersion())}`;
  return {
    command: (id) => void sendCommand(getWindow(), { id }),
    openDocs: () => openOutside(`${APP_URL}/help`),
    openLogs: () => openLogDir(),
    openFeedback: () => openOutside(feedback),
    openSupport: () => openOutside(`mailto:${SUPPORT_ADDRESS}`),
    openAdmin: () => openOutside(`${APP_URL}/admin`),
    showAbout: () => void showAbout(getWindow(), t),
  };
}

async function sendCommand(window: BrowserWindow | null, command: MenuCommand): Promise<void> {
  if (!window || window.isDestroyed()) return;
  const channel: PushChannel = "terminal:menu:command";
  try {
    // A page may open a file chooser only after a click in the page. This call with `true` counts as such a click.
    if (command.id === "workspace.import") await window.webContents.executeJavaScript("0", true);
    window.webContents.send(channel, command);
  } catch {
    // Ignore the error: the page is closing.
  }
}

async function showAbout(window: BrowserWindow | null, t: Translate): Promise<void> {
  const options = {
    type: "info" as const,
    title: t("menu.helpAbout"),
    message: "Kestrova Terminal",
    detail: [`Version ${app.getVersion()}`, ABOUT.rights, "", ...ABOUT.chartKit, ABOUT.chartKitSite].join("\n"),
    buttons: ["OK", ABOUT.chartKitSiteName, t("menu.helpNotices")],
    defaultId: 0,
    cancelId: 0,
  };
  try {
    const { response } = await (window && !window.isDestroyed()
      ? dialog.showMessageBox(window, options)
      : dialog.showMessageBox(options));
    if (response === 1) openOutside(ABOUT.chartKitSite);
    if (response === 2) await shell.openPath(noticesFile());
  } catch {
    // Ignore the error: the window was closed while the dialog was open.
  }
}

/**
 * Returns the path of the file with the licences of all packages. In a packaged build, this file is outside the
 * program's archive, because other programs can't open files inside the archive.
 */
const noticesFile = () => join(PAGE_FOLDER.replace("app.asar", "app.asar.unpacked"), "notices.txt");
