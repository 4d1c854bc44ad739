import { type Session, session } from "electron";
import { EXCHANGE_HOSTS } from "../../page-api/hosts";
import { isOwnPage } from "../../page-api/own-page";
import { PAGE_URL } from "../config";

/**
 * Lets the terminal's page read all public responses of the exchanges. The exchanges allow this only for some routes,
 * and rarely for rejected requests. The browser would hide all other responses from the page, so the page wouldn't know
 * the prices, or how long to wait after a rejected request.
 */
export function letPageReadExchanges(context: Pick<Session, "webRequest"> = session.defaultSession): void {
  const urls = EXCHANGE_HOSTS.rest.map((host) => `https://${host}/*`);
  context.webRequest.onHeadersReceived({ urls, types: ["xhr"] }, ({ method, frame, responseHeaders = {} }, answer) => {
    // Leave the responses to OPTIONS requests (CORS preflights) unchanged. Changed ones could permit the page to send
    // more than simple GET requests, and the page needs only those.
    const isPageReading = method === "GET" && frame?.parent === null && isOwnPage(frame.url, PAGE_URL);
    answer(isPageReading ? { responseHeaders: readable(responseHeaders) } : {});
  });
}

/** The value "*" is safe: for requests with credentials, the browser ignores it and still hides the responses. */
const READABLE = { "Access-Control-Allow-Origin": ["*"], "Access-Control-Expose-Headers": ["Retry-After"] };
const REPLACED = new Set(Object.keys(READABLE).map((name) => name.toLowerCase()));

/**
 * Replaces the exchange's own values of the headers in `READABLE`. If a response contained both values, the browser
 * would hide the response from the page.
 */
function readable(headers: Record<string, string[]>): Record<string, string[]> {
  const others = Object.entries(headers).filter(([name]) => !REPLACED.has(name.toLowerCase()));
  return { ...Object.fromEntries(others), ...READABLE };
}
