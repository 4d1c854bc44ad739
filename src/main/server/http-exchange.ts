import { app, type ClientRequestConstructorOptions, net } from "electron";
import { HOSTS } from "../../page-api/hosts";
import { startLimit } from "../../page-api/limit";
import { proxyLogin } from "./proxy-login";

/** Electron's HTTP client, which uses the same name resolution, proxy and cookies as the windows. */
export type SendRequest = typeof net.request;

export const sendRequest: SendRequest = (options) => {
  const request = net.request(options);
  request.on("login", proxyLogin());
  return request;
};

export interface ExchangeOptions {
  url: string;
  method?: string;
  headers?: Record<string, string>;
  body?: string;
  /** True to send the cookies that the sign-in window received. */
  cookies?: boolean;
  cache: NonNullable<ClientRequestConstructorOptions["cache"]>;
  /** The time limit for the whole exchange, from the request to the end of the response's body. */
  timeoutMs: number;
  maxBytes: number;
  /**
   * "report" returns the redirect itself as the response. A function returns true for each target that may be followed.
   */
  redirects?: "follow" | "report" | ((target: string) => boolean);
  /** True to read the body only for status 200. For every other status, the returned body is empty. */
  only200?: boolean;
}

export interface ExchangeAnswer {
  failure?: undefined;
  status: number;
  headers: Record<string, string | string[]>;
  body: Buffer;
}
export interface ExchangeFailure {
  /**
   * "create": the request wasn't sent. "send": an error while sending, so the server may have received the request.
   * "network": there was no response. "response": the response was incomplete.
   */
  failure: "create" | "send" | "network" | "timeout" | "response" | "too_large" | "redirect";
  /** The HTTP status; 0 for a timeout, or if no response came. */
  status: number;
  /** The error message of the HTTP client; empty if there is none. */
  message: string;
}

/**
 * Removes the browser's limit of six connections to the server. Otherwise, data streams and slow AI answers could use
 * all six, and an order would have to wait. Call before the app is ready.
 */
export function liftConnectionLimit(): void {
  app.commandLine.appendSwitch("ignore-connections-limit", `${HOSTS.productDomain},${HOSTS.makerDomain}`);
}

/** For each running request that was sent with the user's cookies: a function that ends it. */
const userRequests = new Set<() => void>();

/**
 * Ends all running requests of the signed-in user, as if the server had answered that nobody is signed in. Call this at
 * a sign-out: the server can renew the session cookie with every answer, so a late answer would sign the user in again.
 */
export function endUserRequests(): void {
  for (const end of [...userRequests]) end();
}

/**
 * Sends one request and returns the whole response. Never throws, but returns failures, for example if the response is
 * larger than `maxBytes`.
 */
export function exchange(
  options: ExchangeOptions,
  send: SendRequest = sendRequest,
): Promise<ExchangeAnswer | ExchangeFailure> {
  const { url, method = "GET", headers = {}, body, cookies = false, cache, timeoutMs, maxBytes } = options;
  const { redirects = "follow", only200 = false } = options;
  return new Promise((resolve) => {
    let request: ReturnType<SendRequest>;
    let settled = false;
    let status = 0;
    let chunks: Buffer[] = [];
    let received = 0;

    const settle = (result: ExchangeAnswer | ExchangeFailure, abort = true) => {
      if (settled) return;
      settled = true;
      endLimit();
      userRequests.delete(endAsSignedOut);
      chunks = [];
      if (abort) request?.abort();
      resolve(result);
    };
    const fail = (failure: ExchangeFailure["failure"], error?: unknown) =>
      settle({
        failure,
        status: failure === "timeout" ? 0 : status,
        message: error instanceof Error ? error.message : "",
      });
    const endAsSignedOut = () => settle({ status: 401, headers: {}, body: Buffer.alloc(0) });
    if (cookies) userRequests.add(endAsSignedOut);
    const endLimit = startLimit(timeoutMs, () => fail("timeout"));

    try {
      const redirect = redirects === "follow" ? "follow" : "manual";
      request = send({ url, method, headers, useSessionCookies: cookies, cache, redirect });
    } catch (error) {
      fail("create", error);
      return;
    }
    request.on("redirect", (code, _method, target, responseHeaders) => {
      if (redirects === "follow") return;
      if (redirects === "report") {
        settle({ status: code, headers: responseHeaders, body: Buffer.alloc(0) });
      } else if (redirects(target)) {
        request.followRedirect();
      } else {
        status = code;
        fail("redirect");
      }
    });
    request.on("response", (response) => {
      status = response.statusCode;
      // Keep this listener even after `settle`: an error event without a listener would throw in the main process.
      response.on("error", (error) => fail("response", error));
      response.on("aborted", () => fail("response"));
      if (only200 && status !== 200) {
        settle({ status, headers: response.headers, body: Buffer.alloc(0) });
        return;
      }
      response.on("data", (chunk) => {
        if (settled) return;
        received += chunk.length;
        if (received > maxBytes) fail("too_large");
        else chunks.push(chunk);
      });
      response.on("end", () =>
        settle({ status, headers: response.headers, body: Buffer.concat(chunks, received) }, false),
      );
    });
    request.on("error", (error) => fail(status ? "response" : "network", error));
    try {
      if (body) request.write(body);
      request.end();
    } catch (error) {
      fail("send", error);
    }
  });
}

/** Returns a header's values, joined by spaces. Returns an empty string if the header is missing. */
export function headerOf(headers: ExchangeAnswer["headers"], name: string): string {
  const value = headers[name] ?? Object.entries(headers).find(([key]) => key.toLowerCase() === name)?.[1];
  return [value ?? ""].flat().join(" ");
}
