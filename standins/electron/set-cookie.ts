/** A cookie as the browser's protocol names its parts; a domain without a leading dot means that one host only. */
export interface StoredCookie {
  name: string;
  value: string;
  domain: string;
  path: string;
  /** Seconds since the epoch; -1 ends with the session. */
  expires: number;
  secure: boolean;
  httpOnly: boolean;
  sameSite?: "Strict" | "Lax" | "None";
}

/** The real time, which the browser goes by, whatever time the world has. */
const realNow = () => performance.timeOrigin + performance.now();

/** Reads one Set-Cookie line of an answer from `url`; undefined when a browser would refuse it. */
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

/** Whether a request to `url` carries the cookie. */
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
