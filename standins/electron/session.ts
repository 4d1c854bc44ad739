import type { Session as RealSession } from "electron";
import type { Session } from "./cdp";
import { chromium } from "./chromium";
import { cookies } from "./cookies";
import { webRequest } from "./web-request";

type RequestHandler = Parameters<RealSession["setPermissionRequestHandler"]>[0];

/** The shell's names of the permissions that a page may ask for, and the browser's. */
const PERMISSIONS = {
  "clipboard-sanitized-write": "clipboardSanitizedWrite",
  "clipboard-read": "clipboardReadWrite",
  notifications: "notifications",
  geolocation: "geolocation",
  media: "audioCapture",
  midi: "midi",
} as const;

let handler: RequestHandler = null;

/** The browser answers its pages itself, so the host's decisions are asked for beforehand. */
async function grant(session: Session): Promise<void> {
  const permissions: (typeof PERMISSIONS)[keyof typeof PERMISSIONS][] = [];
  for (const [name, inBrowser] of Object.entries(PERMISSIONS)) {
    const answer = (granted: boolean) => granted && permissions.push(inBrowser);
    handler?.(null as never, name as keyof typeof PERMISSIONS, answer, {} as never);
  }
  // What is not named here is refused.
  if (handler) await session.send("Browser.grantPermissions", { permissions });
}

chromium.on("start", (session: Session) => void grant(session).catch(() => {}));

export const defaultSession = {
  cookies,
  webRequest,
  get storagePath(): string {
    return chromium.storagePath;
  },
  /** The browser does it in its own time and can't be asked. */
  flushStorageData(): void {},
  setPermissionRequestHandler(given: RequestHandler): void {
    handler = given;
    if (chromium.isRunning)
      void chromium
        .session()
        .then(grant)
        .catch(() => {});
  },
  /** A query is answered as the request would be. */
  setPermissionCheckHandler(): void {},
};
