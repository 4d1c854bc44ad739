import type { CookiesGetFilter, CookiesSetDetails, Cookie as RealCookie, Cookies as RealCookies } from "electron";
import type { Session } from "./cdp";
import { chromium } from "./chromium";
import { domainMatches, isSentTo, parseSetCookie, type StoredCookie } from "./set-cookie";

/**
 * The browser's last known cookies. They are used while the browser is closed and the main process runs in the tray.
 */
let lastCookies: StoredCookie[] = [];

chromium.on("start", (session: Session) => void save(session, lastCookies));

async function all(): Promise<StoredCookie[]> {
  if (chromium.isRunning) {
    const session = await chromium.session();
    lastCookies = (await session.send("Storage.getCookies")).cookies;
  }
  return lastCookies;
}

async function put(cookie: StoredCookie): Promise<void> {
  if (chromium.isRunning) await save(await chromium.session(), [cookie]);
  else
    lastCookies = [...lastCookies.filter((other) => !isSame(other, cookie)), cookie].filter(
      ({ expires }) => expires !== 0,
    );
}

async function save(session: Session, cookies: StoredCookie[]): Promise<void> {
  const params = cookies.map(({ domain, ...cookie }) => ({
    ...cookie,
    // For a cookie of a single host, pass the URL. With `domain`, the cookie would also apply to the host's subdomains.
    ...(domain.startsWith(".") ? { domain } : { url: `https://${domain}` }),
  }));
  // Set each cookie separately, so that the others are stored even if the browser rejects one.
  await Promise.allSettled(params.map((param) => session.send("Storage.setCookies", { cookies: [param] })));
}

const isSame = (a: StoredCookie, b: StoredCookie) => a.name === b.name && a.domain === b.domain && a.path === b.path;

/** Returns the Cookie header for a request of the main process. */
export async function cookieHeader(url: URL): Promise<string> {
  return (await all())
    .filter((cookie) => isSentTo(cookie, url))
    .map(({ name, value }) => `${name}=${value}`)
    .join("; ");
}

export async function keepCookies(url: URL, lines: readonly string[]): Promise<void> {
  for (const line of lines) {
    const cookie = parseSetCookie(line, url);
    if (cookie) await put(cookie);
  }
}

/** The main process's access to the cookies that windows and requests share. */
export const cookies = {
  async get({ url, domain, name }: CookiesGetFilter): Promise<RealCookie[]> {
    const found = (await all()).filter(
      (cookie) =>
        (name === undefined || cookie.name === name) &&
        (domain === undefined || `.${cookie.domain}`.endsWith(`.${domain.replace(/^\./, "")}`)) &&
        (url === undefined || isSentTo(cookie, new URL(url))),
    );
    return found.map(({ expires, sameSite, ...cookie }) => ({
      ...cookie,
      hostOnly: !cookie.domain.startsWith("."),
      session: expires < 0,
      ...(expires >= 0 && { expirationDate: expires }),
      sameSite: SAME_SITE[sameSite ?? "unspecified"],
    }));
  },
  /** Doesn't wait for a browser that is still starting. Later calls of `get` do wait, so they return this cookie. */
  async set({ url, name = "", value = "", secure = false, httpOnly = false }: CookiesSetDetails): Promise<void> {
    const cookie = { name, value, domain: new URL(url).hostname, path: "/", expires: -1, secure, httpOnly };
    put(cookie).catch(() => {});
  },
  async remove(address, name): Promise<void> {
    const { hostname } = new URL(address);
    const found = (await all()).filter((cookie) => cookie.name === name && domainMatches(cookie, hostname));
    for (const cookie of found) await put({ ...cookie, value: "", expires: 0 });
  },
  /** Does nothing, because the browser decides by itself when it writes its cookies. */
  async flushStore(): Promise<void> {},
} satisfies Pick<RealCookies, "get" | "set" | "remove" | "flushStore">;

const SAME_SITE = { Strict: "strict", Lax: "lax", None: "no_restriction", unspecified: "unspecified" } as const;
