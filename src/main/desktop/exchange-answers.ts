import { type Session, session } from "electron";
import { EXCHANGE_HOSTS } from "../../page-api/hosts";
import { isOwnPage } from "../../page-api/own-page";
import { PAGE_URL } from "../config";

/**
 * Lets the terminal's page read every public answer of the exchanges. They allow it on some routes, some days, and
 * rarely where they refuse; the browser would then hide the prices, or how long to wait.
 */
export function letPageReadExchanges(context: Pick<Session, "webRequest"> = session.defaultSession): void {
  const urls = EXCHANGE_HOSTS.rest.map((host) => `https://${host}/*`);
  context.webRequest.onHeadersReceived({ urls, types: ["xhr"] }, ({ method, frame, responseHeaders = {} }, answer) => {
    // A question beforehand (OPTIONS) asks for more than to read, and the page never needs that.
    const isPageReading = method === "GET" && frame?.parent === null && isOwnPage(frame.url, PAGE_URL);
    answer(isPageReading ? { responseHeaders: readable(responseHeaders) } : {});
  });
}

/** With "*" the browser still withholds whatever was asked for with credentials. */
const READABLE = { "Access-Control-Allow-Origin": ["*"], "Access-Control-Expose-Headers": ["Retry-After"] };
const REPLACED = new Set(Object.keys(READABLE).map((name) => name.toLowerCase()));

/** Two values of one of them would count as none. */
function readable(headers: Record<string, string[]>): Record<string, string[]> {
  const others = Object.entries(headers).filter(([name]) => !REPLACED.has(name.toLowerCase()));
  return { ...Object.fromEntries(others), ...READABLE };
}
