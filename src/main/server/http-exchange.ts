import { app, type ClientRequestConstructorOptions, net } from "electron";
import { HOSTS } from "../../page-api/hosts";
import { startLimit } from "../../page-api/limit";
import { proxyLogin } from "./proxy-login";

/** The shell's HTTP client: it shares name resolution, proxy and cookies with the windows. */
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
  /** Sends the cookies that the sign-in window received. */
  cookies?: boolean;
  cache: NonNullable<ClientRequestConstructorOptions["cache"]>;
  /** For the whole exchange, from sending to the end of the body. */
  timeoutMs: number;
  maxBytes: number;
  /** "report" answers the redirect itself; a function says which targets may be followed. */
  redirects?: "follow" | "report" | ((target: string) => boolean);
  /** Ends the exchange at the headers of every status but 200; the body is then empty. */
  only200?: boolean;
}

export interface ExchangeAnswer {
  failure?: undefined;
  status: number;
  headers: Record<string, string | string[]>;
  body: Buffer;
}
export interface ExchangeFailure {
  /** "create": nothing was sent. "network": no answer came. "response": the answer broke off. */
  failure: "create" | "send" | "network" | "timeout" | "response" | "too_large" | "redirect";
  /** 0 before the headers. */
  status: number;
  /** The transport's own words; empty when it gave none. */
  message: string;
}

/**
 * Must happen before the shell is ready. The browser keeps six connections to a host that speaks HTTP/1.1. Streams and
 * the AI's long answers would hold them all, and an order would wait.
 */
export function liftConnectionLimit(): void {
  app.commandLine.appendSwitch("ignore-connections-limit", `${HOSTS.productDomain},${HOSTS.makerDomain}`);
}

/** One request with a bounded answer, held in memory. Never throws; whatever happens first settles it. */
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
      // Stays attached after the end: an error that nobody hears would end the host.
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

/** A header's values joined by blanks; empty when it is missing. */
export function headerOf(headers: ExchangeAnswer["headers"], name: string): string {
  const value = headers[name] ?? Object.entries(headers).find(([key]) => key.toLowerCase() === name)?.[1];
  return [value ?? ""].flat().join(" ");
}
