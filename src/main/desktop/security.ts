import { type Session, session, type WebContents } from "electron";
import { HOSTS } from "../../page-api/hosts";
import { isOwnPage } from "../../page-api/own-page";
import { ALLOWED_NAVIGATION_HOSTS, AUTH_PROVIDER_HOSTS, IS_PRODUCTION, PAGE_URL } from "../config";
import { openOutside } from "./open-outside";
import { offerTextMenu } from "./text-menu";

const PERMISSIONS = new Set(["clipboard-sanitized-write", "notifications"]);

/**
 * Guards every way by which a window's content could leave what the program shows. `takesOver` may answer true for an
 * address and do something else about it.
 */
export function applyContentsHardening(contents: WebContents, takesOver = (_address: string) => false): void {
  contents.on("will-navigate", (event) => {
    const verdict = takesOver(event.url) ? "refuse" : judgeNavigation(event.url);
    if (verdict === "allow") return;
    event.preventDefault();
    if (verdict === "outside") openOutside(event.url);
  });
  contents.on("will-redirect", (event) => {
    // A frame inside leads the window nowhere, and the sign-in pages' captchas are such frames.
    if (!event.isMainFrame) return;
    if (takesOver(event.url) || judgeNavigation(event.url) !== "allow") event.preventDefault();
  });
  contents.setWindowOpenHandler(({ url }) => {
    if (!takesOver(url) && opensOutside(url)) openOutside(url);
    return { action: "deny" };
  });
  // By itself the shell would let a page refuse to be closed, without a word, and with it keep the program from ending.
  contents.on("will-prevent-unload", (event) => event.preventDefault());
  offerTextMenu(contents);
  contents.on("will-attach-webview", (event) => event.preventDefault());
  if (IS_PRODUCTION) contents.on("devtools-opened", () => contents.closeDevTools());
}

/** The main window and the sign-in window share this context. */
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

/** "outside" is refused in the window and handed to the system browser. */
export function judgeNavigation(address: string): "allow" | "refuse" | "outside" {
  const url = URL.parse(address);
  if (!url) return "refuse";
  if (isOwnPage(address, PAGE_URL)) return "allow";
  if (url.protocol !== "http:" && url.protocol !== "https:") return "refuse";
  if (isAllowedHost(url.hostname, true) || isAuthProviderHost(url.hostname)) return "allow";
  return url.protocol === "https:" ? "outside" : "refuse";
}

/** Whether a request for a new window leads to the system browser; everything else opens nothing. */
export function opensOutside(address: string): boolean {
  const url = URL.parse(address);
  return url?.protocol === "https:" && !isAllowedHost(url.hostname, true);
}
