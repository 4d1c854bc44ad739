import { session } from "electron";
import { DEFAULT_SERVER_ORIGIN } from "../../page-api/hosts";
import { IS_PACKAGED } from "../config";

/** Set by the build. True in development builds, which talk to simulated servers on this computer. */
declare const __LOCAL_WORLD__: boolean;

/**
 * The session cookie of the demo user, as "name=value", from an environment variable. Undefined in a packaged build.
 */
export const LOCAL_SESSION = __LOCAL_WORLD__ && !IS_PACKAGED ? process.env.KESTROVA_WORLD_SESSION : undefined;

/** Signs in the demo user of the local test servers. */
export async function takeLocalSession(text: string): Promise<void> {
  const at = text.indexOf("=");
  const cookie = { name: text.slice(0, at), value: text.slice(at + 1), secure: true, httpOnly: true };
  // Use the attributes that the server gives its own session cookies.
  const details = { url: DEFAULT_SERVER_ORIGIN, ...cookie, sameSite: "no_restriction" as const };
  await session.defaultSession.cookies.set(details).catch(() => {});
}
