import { type Session, session, type WebContents } from "electron";
import { HOSTS } from "../../page-api/hosts";
import { isOwnPage } from "../../page-api/own-page";
import { ALLOWED_NAVIGATION_HOSTS, AUTH_PROVIDER_HOSTS, IS_PRODUCTION, PAGE_URL } from "../config";
import { openOutside } from "./open-outside";
import { offerTextMenu } from "./text-menu";

const PERMISSIONS = new Set(["clipboard-sanitized-write", "notifications"]);

/**
 * Limits where the page in a window can navigate, and which windows it can open. If `takesOver` returns true for an
 * address, the address is blocked, and the caller handles it.
 */
export function applyContentsHardening(contents: WebContents, takesOver = (_address: string) => false): void {
  contents.on("will-navigate", (event) => {
    const verdict = takesOver(event.url) ? "refuse" : judgeNavigation(event.url);
    if (verdict === "allow") return;
    event.preventDefault();
    if (verdict === "outside") openOutside(event.url);
  });
  contents.on("will-redirect", (event) => {
    // Redirects inside a frame don't change the window's page, and the captchas of the sign-in pages need them.
    if (!event.isMainFrame) return;
    if (takesOver(event.url) || judgeNavigation(event.url) !== "allow") event.preventDefault();
  });
  contents.setWindowOpenHandler(({ url }) => {
    if (!takesOver(url) && opensOutside(url)) openOutside(url);
    return { action: "deny" };
  });
  // Close a page even if it refuses. Otherwise Electron would keep the page open without a message, and the program
  // could not quit.
  contents.on("will-prevent-unload", (event) => event.preventDefault());
  offerTextMenu(contents);
  contents.on("will-attach-webview", (event) => event.preventDefault());
  if (IS_PRODUCTION) contents.on("devtools-opened", () => contents.closeDevTools());
}

/**
 * Limits the permissions of all pages in the session `context`. By default, this is the session that the main window
 * and the sign-in window share.
 */
export function applySessionHardening(
  context: Pick<Session, "setPermissionRequestHandler" | "setPermissionCheckHandler"> = session.defaultSession,
): void {
  context.setPermissionRequestHandler((_contents, permission, answer) => answer(PERMISSIONS.has(permission)));
  context.setPermissionCheckHandler((_contents, permission) => PERMISSIONS.has(permission));
}

export function isAllowedHost(host: string, subdomains = false): boolean {
  return ALLOWED_NAVIGATION_HOSTS.includes(host) || (subdomains && host.endsWith(`.${HOSTS.makerDomain}`));
}

function isAuthProviderHost(host: string): boolean {
  return AUTH_PROVIDER_HOSTS.includes(host);
}

/**
 * Decides whether a window may show an address. "outside" means that the system's browser opens the address instead.
 */
export function judgeNavigation(address: string): "allow" | "refuse" | "outside" {
  const url = URL.parse(address);
  if (!url) return "refuse";
  if (isOwnPage(address, PAGE_URL)) return "allow";
  if (url.protocol !== "http:" && url.protocol !== "https:") return "refuse";
  if (isAllowedHost(url.hostname, true) || isAuthProviderHost(url.hostname)) return "allow";
  return url.protocol === "https:" ? "outside" : "refuse";
}

/** Returns true if the system's browser should open the address of a new window. All other new windows are blocked. */
export function opensOutside(address: string): boolean {
  const url = URL.parse(address);
  return url?.protocol === "https:" && !isAllowedHost(url.hostname, true);
}
