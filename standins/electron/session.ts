import type { Session as RealSession } from "electron";
import type { Session } from "./cdp";
import { chromium } from "./chromium";
import { cookies } from "./cookies";
import { webRequest } from "./web-request";

type RequestHandler = Parameters<RealSession["setPermissionRequestHandler"]>[0];

/** Electron's names for the permissions that a page can request, with the browser's names for them. */
const PERMISSIONS = {
  "clipboard-sanitized-write": "clipboardSanitizedWrite",
  "clipboard-read": "clipboardReadWrite",
  notifications: "notifications",
  geolocation: "geolocation",
  media: "audioCapture",
  midi: "midi",
} as const;

let handler: RequestHandler = null;

/**
 * Asks the main process about all permissions in advance, and passes the answers to the browser. The browser then
 * answers the permission requests of its pages without asking the main process.
 */
async function grant(session: Session): Promise<void> {
  const permissions: (typeof PERMISSIONS)[keyof typeof PERMISSIONS][] = [];
  for (const [name, inBrowser] of Object.entries(PERMISSIONS)) {
    const answer = (granted: boolean) => granted && permissions.push(inBrowser);
    handler?.(null as never, name as keyof typeof PERMISSIONS, answer, {} as never);
  }
  // The browser rejects all permissions that aren't in this list.
  if (handler) await session.send("Browser.grantPermissions", { permissions });
}

chromium.on("start", (session: Session) => void grant(session).catch(() => {}));

export const defaultSession = {
  cookies,
  webRequest,
  get storagePath(): string {
    return chromium.storagePath;
  },
  setPermissionRequestHandler(given: RequestHandler): void {
    handler = given;
    if (chromium.isRunning)
      void chromium
        .session()
        .then(grant)
        .catch(() => {});
  },
  /** Does nothing, because the browser answers a permission check in the same way as a permission request. */
  setPermissionCheckHandler(): void {},
};
