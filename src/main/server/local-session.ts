import { session } from "electron";
import { DEFAULT_SERVER_ORIGIN } from "../../page-api/hosts";
import { IS_PACKAGED } from "../config";

/** Set by the build; false for everything that is packaged. */
declare const __LOCAL_WORLD__: boolean;

/** The demo user's, as "name=value". A packaged build takes no session from outside. */
export const LOCAL_SESSION = __LOCAL_WORLD__ && !IS_PACKAGED ? process.env.KESTROVA_WORLD_SESSION : undefined;

/** In a local world its demo user is signed in from the start. */
export async function takeLocalSession(text: string): Promise<void> {
  const at = text.indexOf("=");
  const cookie = { name: text.slice(0, at), value: text.slice(at + 1), secure: true, httpOnly: true };
  // As the server sets it.
  const details = { url: DEFAULT_SERVER_ORIGIN, ...cookie, sameSite: "no_restriction" as const };
  await session.defaultSession.cookies.set(details).catch(() => {});
}
