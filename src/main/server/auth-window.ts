import { BrowserWindow, type Cookies, dialog, session } from "electron";
import { APP_URL, DOUBTFUL_PROVIDER, LOGIN_PATH, NEW_PASSWORD_PATH, WINDOW_ICON } from "../config";
import { applyContentsHardening } from "../desktop/security";
import { hostTexts } from "../host-texts";
import { within } from "../within";
import { checkAuthStatus, internalApiFetch } from "./api-bridge";
import { endUserRequests } from "./http-exchange";
import { deleteServerCookies, isSessionCookie, serverCookies } from "./server-cookies";

const COOKIE_POLL_MS = 1_500;
/** Limits for a server that doesn't answer, so that it can't block the next sign-in or a sign-out. */
const CONFIRM_LIMIT_MS = 5_000;
const LOGOUT_LIMIT_MS = 10_000;
/** The paths of the sign-in pages. They may begin with a language, as in /de/login. */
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
 * Shows the server's sign-in pages until the server confirms a session or the user closes the window. A cookie or a
 * visited page doesn't prove a session, so both only make the main process ask the server.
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
      // Don't use `close`: a page can refuse to close, and the main window would stay locked behind this window.
      if (!window.isDestroyed()) window.destroy();
      // Store the cookies now. The browser stores them only every 30 seconds, so a power cut could undo the sign-in.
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
    // Ignore the error: if the page doesn't load, the user can close the window.
    window.loadURL(APP_URL + LOGIN_PATH).catch(() => {});
  });
}

let isSigningOut = false;

/**
 * Signs out on the server and on this computer. If the server sends no CSRF token, signs out only on this computer and
 * returns an error.
 */
export async function logout(
  fetch = internalApiFetch,
  cookies: Pick<Cookies, "get" | "remove" | "flushStore"> = session.defaultSession.cookies,
): Promise<LogoutResult> {
  isSigningOut = true;
  try {
    return (await endAtServer(fetch)) ? { ok: true } : { ok: false, error: "no_csrf" };
  } finally {
    // Always delete the cookies: the page shows "signed out", so the next start must not be signed in.
    await deleteServerCookies(cookies);
    endUserRequests();
    // An answer may have renewed the session cookie while the cookies were being deleted.
    await deleteServerCookies(cookies);
    isSigningOut = false;
    await cookies.flushStore().catch(() => {});
  }
}

/** Signs out on the server. Returns false if the server sent no CSRF token, because a sign-out needs one. */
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
 * Completes a running sign-out at the program's end, without waiting for the server. Returns true if a sign-out was
 * running. The caller must then write the cookies to the disk.
 */
export async function finishLogout(
  cookies: Pick<Cookies, "get" | "remove"> = session.defaultSession.cookies,
): Promise<boolean> {
  if (isSigningOut) await deleteServerCookies(cookies);
  return isSigningOut;
}

/**
 * Returns true for the address of a sign-in page. Also returns true for an invalid address, because the user may still
 * be signing in.
 */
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
    // On macOS, a modal window has no close button, so the main window would stay locked.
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
 * Suggests a sign-in with e-mail address and password, because Google often refuses sign-ins in the sign-in window. The
 * user can still continue with Google, because an account that was created with Google may have no password.
 */
async function offerPassword(window: BrowserWindow, insist: () => string): Promise<void> {
  const { title, message, detail, byEmail, newPassword, tryIt } = hostTexts().google;
  const buttons = [byEmail, newPassword, tryIt];
  const box = { type: "info" as const, title, message, detail, buttons, defaultId: 0, cancelId: 0, noLink: true };
  try {
    const { response } = await dialog.showMessageBox(window, box);
    // Always load a page, because the page behind the dialog is still waiting for the sign-in at Google.
    await window.loadURL(response === 2 ? insist() : APP_URL + (response === 1 ? NEW_PASSWORD_PATH : LOGIN_PATH));
  } catch {
    // Ignore the error: the window was closed while the dialog was open, or the page didn't load and the user can close
    // the window.
  }
}
