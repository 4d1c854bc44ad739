import type { Cookie, Cookies } from "electron";
import { APP_URL } from "../config";

/** A session that is too long for one cookie is divided among several, whose names end with ".0", ".1" and so on. */
const SESSION_COOKIE_NAME = /^(__Secure-)?(next-auth|authjs)\.session-token(\.\d+)?$/;

/** Returns all cookies that belong to the server's host, or to a domain above or below this host. */
export async function serverCookies(store: Pick<Cookies, "get">): Promise<Cookie[]> {
  const host = new URL(APP_URL).hostname;
  return (await store.get({})).filter((cookie) => {
    const domain = domainOf(cookie);
    return domain === host || host.endsWith(`.${domain}`) || domain.endsWith(`.${host}`);
  });
}

export const isSessionCookie = ({ name, value }: Cookie) => SESSION_COOKIE_NAME.test(name) && value.length > 10;

/** Deletes all cookies of the server. Never throws, but skips cookies that can't be deleted. */
export async function deleteServerCookies(store: Pick<Cookies, "get" | "remove">): Promise<void> {
  const found = await serverCookies(store).catch(() => []);
  await Promise.allSettled(
    found.map((cookie) => store.remove(`https://${domainOf(cookie)}${cookie.path ?? "/"}`, cookie.name)),
  );
}

const domainOf = (cookie: Cookie) => (cookie.domain ?? "").replace(/^\./, "");
