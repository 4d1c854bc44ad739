/** A cookie in the format of the browser's protocol. A domain without a leading dot means a single host. */
export interface StoredCookie {
  name: string;
  value: string;
  domain: string;
  path: string;
  /** The end of the cookie in seconds since the epoch. With -1, the cookie ends with the session. */
  expires: number;
  secure: boolean;
  httpOnly: boolean;
  sameSite?: "Strict" | "Lax" | "None";
}

/** Returns the real time, because the browser uses the real time for cookies, even if a test has shifted the clock. */
const realNow = () => performance.timeOrigin + performance.now();

/** Parses a Set-Cookie header of an answer from `url`. Returns undefined if a browser would reject the cookie. */
export function parseSetCookie(line: string, url: URL, now = realNow()): StoredCookie | undefined {
  const [pair = "", ...attributes] = line.split(";").map((part) => part.trim());
  const [name, value] = split(pair);
  if (!name) return undefined;
  const cookie: StoredCookie = {
    name,
    value,
    domain: url.hostname,
    path: url.pathname.slice(0, Math.max(1, url.pathname.lastIndexOf("/"))),
    expires: -1,
    secure: false,
    httpOnly: false,
  };
  let maxAge: number | undefined;
  for (const attribute of attributes) {
    const [key, text] = split(attribute);
    if (/^secure$/i.test(key)) cookie.secure = true;
    if (/^httponly$/i.test(key)) cookie.httpOnly = true;
    if (/^path$/i.test(key) && text.startsWith("/")) cookie.path = text;
    if (/^domain$/i.test(key) && text) cookie.domain = `.${text.replace(/^\./, "").toLowerCase()}`;
    if (/^expires$/i.test(key) && !Number.isNaN(Date.parse(text))) cookie.expires = Date.parse(text) / 1000;
    if (/^max-age$/i.test(key) && /^-?\d+$/.test(text)) maxAge = Number(text);
    const sameSite = /^samesite$/i.test(key) && SAME_SITE.find((way) => way.toLowerCase() === text.toLowerCase());
    if (sameSite) cookie.sameSite = sameSite;
  }
  if (maxAge !== undefined) cookie.expires = maxAge > 0 ? now / 1000 + maxAge : 0;
  return domainMatches(cookie, url.hostname) ? cookie : undefined;
}

const SAME_SITE = ["Strict", "Lax", "None"] as const;

/** Returns true if a request to `url` includes the cookie. */
export function isSentTo(cookie: StoredCookie, url: URL): boolean {
  const inPath =
    url.pathname === cookie.path ||
    url.pathname.startsWith(cookie.path.endsWith("/") ? cookie.path : `${cookie.path}/`);
  return domainMatches(cookie, url.hostname) && inPath && (!cookie.secure || url.protocol === "https:");
}

export function domainMatches({ domain }: Pick<StoredCookie, "domain">, host: string): boolean {
  return domain.startsWith(".") ? `.${host}`.endsWith(domain) : host === domain;
}

function split(text: string): [string, string] {
  const at = text.indexOf("=");
  return at < 0 ? [text, ""] : [text.slice(0, at).trim(), text.slice(at + 1).trim()];
}
