import { BrowserWindow } from "electron";
import { PAGE_ORIGIN, WINDOW_ICON } from "../config";
import { hostLanguage, hostTexts } from "../host-texts";
import { warn } from "../log/logger";
import { messageOf } from "../log/message-of";
import { applyContentsHardening } from "./security";

export interface ProxyUser {
  name: string;
  password: string;
}

/**
 * Asks the user for the proxy's user name and password. Uses a small window, because Electron has no dialog with text
 * fields. Returns null if the user closes or cancels the window.
 */
export async function askProxyUser(host: string, isRefused: boolean): Promise<ProxyUser | null> {
  const window = new BrowserWindow({
    width: 360,
    height: 250,
    useContentSize: true,
    resizable: false,
    minimizable: false,
    maximizable: false,
    fullscreenable: false,
    // Keep this window on top. The terminal's main window opens at the same time, and stays empty until the user has
    // signed in to the proxy here.
    alwaysOnTop: true,
    title: "Kestrova Terminal",
    backgroundColor: "#0b0e14",
    icon: WINDOW_ICON,
    webPreferences: { contextIsolation: true, sandbox: true, nodeIntegration: false },
  });
  window.setMenu(null);
  applyContentsHardening(window.webContents);
  const closed = new Promise<null>((resolve) => window.once("closed", () => resolve(null)));
  const { message, refused, ...labels } = hostTexts().proxy;
  const texts = { ...labels, message: message.replace("{host}", host), wrong: isRefused ? refused : "" };
  const form = `(${runForm})(${JSON.stringify(hostLanguage())}, ${JSON.stringify(texts)})`;
  try {
    await window.loadURL(`${PAGE_ORIGIN}/proxy-login.html`);
    return await Promise.race([window.webContents.executeJavaScript(form), closed]);
  } catch (failure) {
    warn("window", "the question for the proxy's user could not be shown:", messageOf(failure));
    return null;
  } finally {
    if (!window.isDestroyed()) window.destroy();
  }
}

/** Runs inside the window's page. The function is sent to the page as text, so it can't use anything from outside. */
function runForm(language: string, texts: Record<string, string>): Promise<ProxyUser | null> {
  document.documentElement.lang = language;
  for (const [id, text] of Object.entries(texts)) document.getElementById(id)?.replaceChildren(text);
  const [name, password] = document.querySelectorAll("input");
  name?.focus();
  return new Promise((resolve) => {
    document.forms[0]?.addEventListener("submit", (event) => {
      event.preventDefault();
      resolve({ name: name?.value ?? "", password: password?.value ?? "" });
    });
    document.getElementById("cancel")?.addEventListener("click", () => resolve(null));
    addEventListener("keydown", ({ key }) => key === "Escape" && resolve(null));
  });
}
