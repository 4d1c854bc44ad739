import { BrowserWindow, type Cookies, dialog, session } from "electron";
import { APP_URL, DOUBTFUL_PROVIDER, LOGIN_PATH, NEW_PASSWORD_PATH, WINDOW_ICON } from "../config";
import { applyContentsHardening } from "../desktop/security";
import { hostTexts } from "../host-texts";
import { within } from "../within";
import { checkAuthStatus, internalApiFetch } from "./api-bridge";
import { deleteServerCookies, isSessionCookie, serverCookies } from "./server-cookies";

const COOKIE_POLL_MS = 1_500;
/** A server that hangs must hold up neither the next try nor a sign-out. */
const CONFIRM_LIMIT_MS = 5_000;
const LOGOUT_LIMIT_MS = 10_000;
/** Behind an optional language, as in /de/login. */
const AUTH_PATH_RE = /^\/(?:[a-z]{2}\/)?(?:login|register|forgot-password|reset-password|verify-email)(?!\w)/;

export interface LoginWindowResult {
  closed: true;
  reason: "did-navigate" | "cookie-detected" | "user-closed";
}
export type LogoutResult = { ok: true } | { ok: false; error: "no_csrf" };

export interface LoginParts {
  createWindow: (parent: BrowserWindow | null) => BrowserWindow;
  checkAuth: () => Promise<{ authenticated: boolean }>;
  cookies: Pick<Cookies, "get" | "flushStore">;
}

/**
 * Shows the server's own sign-in pages until the server confirms a session or the user closes the window.
 * Neither a cookie nor an address proves a session, so both only make the host ask.
 */
export function openLoginModal(
  parentWindow: BrowserWindow | null,
  parts: Partial<LoginParts> = {},
): Promise<LoginWindowResult> {
  const { createWindow = createLoginWindow, checkAuth = checkAuthStatus } = parts;
  const { cookies = session.defaultSession.cookies } = parts;
  return new Promise((resolve) => {
    const window = createWindow(parentWindow);
    const contents = window.webContents;
    let done = false;
    let confirming = false;

    const finish = (reason: LoginWindowResult["reason"]) => {
      if (done) return;
      done = true;
      clearInterval(cookiePoll);
      // A page may refuse to be closed; behind it the main window would stay locked.
      if (!window.isDestroyed()) window.destroy();
      // By itself the store is written every half minute: a power cut would end, or bring back, a session.
      cookies.flushStore().catch(() => {});
      resolve({ closed: true, reason });
    };
    const candidate = async (reason: LoginWindowResult["reason"]) => {
      if (done || confirming) return;
      confirming = true;
      if (await isConfirmed(checkAuth)) finish(reason);
      confirming = false;
    };
    const visited = (address: string) => {
      if (address.startsWith("http") && !isAuthPath(address)) void candidate("did-navigate");
    };

    const cookiePoll = setInterval(async () => {
      const found = await serverCookies(cookies).catch(() => []);
      if (found.some(isSessionCookie)) void candidate("cookie-detected");
    }, COOKIE_POLL_MS);
    contents.on("did-navigate", (_event, address) => visited(address));
    contents.on("did-navigate-in-page", (_event, address) => visited(address));
    contents.on("did-frame-finish-load", () => visited(contents.getURL()));
    window.on("closed", () => finish("user-closed"));
    // A page that does not load leaves the window for the user to close.
    window.loadURL(APP_URL + LOGIN_PATH).catch(() => {});
  });
}

let isSigningOut = false;

/** Ends the session at the server and here. Without a CSRF token only here, and the answer says so. */
export async function logout(
  fetch = internalApiFetch,
  cookies: Pick<Cookies, "get" | "remove" | "flushStore"> = session.defaultSession.cookies,
): Promise<LogoutResult> {
  isSigningOut = true;
  try {
    return (await endAtServer(fetch)) ? { ok: true } : { ok: false, error: "no_csrf" };
  } finally {
    // In any case: the page shows "signed out", and the next start must not open the account again.
    await deleteServerCookies(cookies);
    isSigningOut = false;
    await cookies.flushStore().catch(() => {});
  }
}

/** False without a token. */
async function endAtServer(fetch: typeof internalApiFetch): Promise<boolean> {
  const answer = await within(LOGOUT_LIMIT_MS, fetch({ url: `${APP_URL}/api/auth/csrf` }));
  const token = answer?.ok ? (answer.data as { csrfToken?: unknown } | null)?.csrfToken : null;
  if (!token) return false;
  const signOut = fetch({
    url: `${APP_URL}/api/auth/signout`,
    method: "POST",
    headers: { "Content-Type": "application/x-www-form-urlencoded" },
    body: `csrfToken=${encodeURIComponent(String(token))}&json=true`,
  });
  await within(LOGOUT_LIMIT_MS, signOut);
  return true;
}

/**
 * For the program's end, which doesn't wait for the server as a sign-out does. Answers whether one was under way; the
 * cookies are still to be flushed.
 */
export async function finishLogout(
  cookies: Pick<Cookies, "get" | "remove"> = session.defaultSession.cookies,
): Promise<boolean> {
  if (isSigningOut) await deleteServerCookies(cookies);
  return isSigningOut;
}

/** Whether the window is still inside the sign-in pages. */
export function isAuthPath(address: string): boolean {
  const url = URL.parse(address);
  return !url || AUTH_PATH_RE.test(url.pathname);
}

async function isConfirmed(checkAuth: LoginParts["checkAuth"]): Promise<boolean> {
  const asked = checkAuth().then(
    (status) => status.authenticated,
    () => false,
  );
  return (await within(CONFIRM_LIMIT_MS, asked)) ?? false;
}

function createLoginWindow(parent: BrowserWindow | null): BrowserWindow {
  const window = new BrowserWindow({
    parent: parent ?? undefined,
    // On macOS such a window has no close button, and the main one would stay locked.
    modal: process.platform !== "darwin",
    width: 1080,
    height: 800,
    minWidth: 720,
    minHeight: 560,
    minimizable: false,
    autoHideMenuBar: true,
    title: "Kestrova — Anmelden",
    backgroundColor: "#0b0e14",
    icon: WINDOW_ICON,
    webPreferences: { contextIsolation: true, sandbox: true, webSecurity: true, nodeIntegration: false },
  });
  window.setMenu(null);
  let insists = false;
  applyContentsHardening(window.webContents, (address) => {
    if (insists || URL.parse(address)?.hostname !== DOUBTFUL_PROVIDER) return false;
    void offerPassword(window, () => {
      insists = true;
      return address;
    });
    return true;
  });
  return window;
}

/**
 * For whoever chose a provider that may refuse this window. An account made there may have no password yet, and perhaps gets
 * none: then the provider is the only way in.
 */
async function offerPassword(window: BrowserWindow, insist: () => string): Promise<void> {
  const { title, message, detail, byEmail, newPassword, tryIt } = hostTexts().google;
  const buttons = [byEmail, newPassword, tryIt];
  const box = { type: "info" as const, title, message, detail, buttons, defaultId: 0, cancelId: 0, noLink: true };
  try {
    const { response } = await dialog.showMessageBox(window, box);
    // Anew in all cases: the page behind the box still waits for the provider.
    await window.loadURL(response === 2 ? insist() : APP_URL + (response === 1 ? NEW_PASSWORD_PATH : LOGIN_PATH));
  } catch {
    // The window was closed under the box, or the page doesn't load and the user closes it.
  }
}
