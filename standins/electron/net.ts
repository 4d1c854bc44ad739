import { EventEmitter } from "node:events";
import { request as httpRequest, type IncomingMessage, type ClientRequest as NodeRequest } from "node:http";
import { Agent, request as httpsRequest, type RequestOptions } from "node:https";
import type { ClientRequestConstructorOptions, ClientRequest as RealRequest } from "electron";
import { chromium } from "./chromium";
import { cookieHeader, keepCookies } from "./cookies";
import { WORLD } from "./settings";

const MAX_REDIRECTS = 20;
const FAILURES: Record<string, string> = {
  ECONNREFUSED: "net::ERR_CONNECTION_REFUSED",
  ECONNRESET: "net::ERR_CONNECTION_RESET",
  ENOTFOUND: "net::ERR_NAME_NOT_RESOLVED",
  EAI_AGAIN: "net::ERR_NAME_NOT_RESOLVED",
  ETIMEDOUT: "net::ERR_CONNECTION_TIMED_OUT",
};

/** Like the browser, use at most six connections to a host. The program can lift this limit for some domains. */
const limited = new Agent({ keepAlive: true, maxSockets: 6 });
const unlimited = new Agent({ keepAlive: true });
const LIFT = "--ignore-connections-limit=";
/** The login that the program last gave for the proxy. Every later request includes it. */
let proxyUser = "";

function agentFor({ hostname }: URL): Agent {
  const domains = chromium.switches.flatMap((text) =>
    text.startsWith(LIFT) ? text.slice(LIFT.length).split(",") : [],
  );
  return domains.some((domain) => `.${hostname}`.endsWith(`.${domain}`)) ? unlimited : limited;
}

/** The main process's HTTP client. It uses the same cookies and host names as the windows. */
class ClientRequest extends EventEmitter implements Pick<RealRequest, "setHeader" | "abort" | "followRedirect"> {
  private readonly options: ClientRequestConstructorOptions;
  private readonly url: URL;
  private readonly headers: Record<string, string> = {};
  private readonly body: Buffer[] = [];
  private request: NodeRequest | undefined;
  private hops = 0;
  private aborted = false;
  private follows = false;

  constructor(options: ClientRequestConstructorOptions | string) {
    super();
    this.options = typeof options === "string" ? { url: options } : options;
    const { url, protocol, hostname, path } = this.options;
    // Throws immediately if the address is invalid.
    this.url = new URL(url ?? `${protocol}//${hostname}${path}`);
    for (const [name, value] of Object.entries(this.options.headers ?? {})) this.setHeader(name, String(value));
  }

  setHeader(name: string, value: string): void {
    this.headers[name.toLowerCase()] = value;
  }

  write(chunk: string | Buffer): boolean {
    this.body.push(Buffer.from(chunk as string));
    return true;
  }

  end(chunk?: string | Buffer): this {
    if (chunk) this.write(chunk);
    void this.send(this.url, this.options.method ?? "GET", Buffer.concat(this.body));
    return this;
  }

  abort(): void {
    if (this.aborted) return;
    this.aborted = true;
    this.request?.destroy();
    process.nextTick(() => this.emit("abort"));
  }

  /** Follows the redirect. Has an effect only while the event "redirect" is handled. */
  followRedirect(): void {
    this.follows = true;
  }

  private get usesCookies(): boolean {
    return this.options.useSessionCookies === true || this.options.credentials === "include";
  }

  private async send(url: URL, method: string, body: Buffer): Promise<void> {
    try {
      const cookie = this.usesCookies ? await cookieHeader(url) : "";
      if (this.aborted) return;
      const headers: Record<string, string> = { "user-agent": "Chromium", ...this.headers };
      if (cookie) headers.cookie = cookie;
      if (proxyUser) headers["proxy-authorization"] = proxyUser;
      if (this.options.cache && this.options.cache !== "default") headers["cache-control"] ??= "no-cache";
      if (body.length > 0) headers["content-length"] = String(body.length);
      const request = start(url, { method, headers });
      this.request = request;
      let isAnswered = false;
      request.on("error", (error: NodeJS.ErrnoException) => {
        // Like the browser, send the request again if the server has just closed a reused connection. The server may
        // already have handled the request, so requests that must run only once need an idempotency key.
        const isStale = request.reusedSocket && error.code === "ECONNRESET" && !isAnswered;
        if (isStale && !this.aborted) void this.send(url, method, body);
        else this.fail(error);
      });
      request.on("response", (response) => {
        isAnswered = true;
        void this.receive(url, method, body, response);
      });
      request.end(body);
    } catch (error) {
      this.fail(error as Error);
    }
  }

  private async receive(url: URL, method: string, body: Buffer, response: IncomingMessage): Promise<void> {
    const { statusCode: status = 0, headers } = response;
    const isRedirect = [301, 302, 303, 307, 308].includes(status) && headers.location;
    if (this.usesCookies && headers["set-cookie"]) {
      // Store the cookies first, because the main process expects the new session to be there when it reads the answer.
      await keepCookies(url, headers["set-cookie"]).catch(() => {});
    }
    if (this.aborted) return;
    if (status === 407) {
      response.resume();
      this.logIn(() => void this.send(url, method, body));
      return;
    }
    if (!isRedirect) {
      this.emit("response", response);
      return;
    }
    response.resume();
    const target = new URL(headers.location ?? "", url);
    const turnsToGet = status === 303 || (status < 303 && method === "POST");
    const nextMethod = turnsToGet ? "GET" : method;
    this.follows = this.options.redirect !== "manual" && this.options.redirect !== "error";
    this.emit("redirect", status, nextMethod, target.href, headers);
    if (this.aborted) return;
    if (!this.follows) this.fail(new Error("Redirect was cancelled"));
    else if (++this.hops > MAX_REDIRECTS) this.fail(new Error("net::ERR_TOO_MANY_REDIRECTS"));
    else await this.send(target, nextMethod, turnsToGet ? Buffer.alloc(0) : body);
  }

  /**
   * Asks the program for the proxy's login, and sends the request again. Without a login, the request fails as in the
   * browser.
   */
  private logIn(again: () => void): void {
    const answer = (name?: string, password?: string) => {
      if (name === undefined || password === undefined)
        return this.fail(new Error("net::ERR_TUNNEL_CONNECTION_FAILED"));
      proxyUser = `Basic ${Buffer.from(`${name}:${password}`).toString("base64")}`;
      again();
    };
    const authInfo = { isProxy: true, scheme: "basic", host: "proxy.test", port: 8080, realm: "" };
    if (!this.emit("login", authInfo, answer)) answer();
  }

  private fail(error: NodeJS.ErrnoException): void {
    if (this.aborted) return;
    const isCertificate = /CERT|SIGNED/.test(error.code ?? "");
    const text = isCertificate ? "net::ERR_CERT_AUTHORITY_INVALID" : FAILURES[error.code ?? ""];
    this.emit("error", new Error(text ?? error.message));
  }
}

/**
 * Starts a request. Names that end in `.test` lead to the simulated world, where only the world's own certificate is
 * accepted.
 */
function start(url: URL, options: RequestOptions): NodeRequest {
  if (url.protocol === "http:") return httpRequest(url, options);
  if (url.protocol !== "https:") throw new Error("net::ERR_UNKNOWN_URL_SCHEME");
  const agent = agentFor(url);
  if (!WORLD || !url.hostname.endsWith(".test")) return httpsRequest(url, { ...options, agent });
  return httpsRequest({
    ...options,
    agent,
    host: "127.0.0.1",
    port: WORLD.port,
    path: url.pathname + url.search,
    servername: url.hostname,
    ca: WORLD.ca,
    headers: { ...options.headers, host: url.host },
  });
}

export const net = { request: (options: ClientRequestConstructorOptions | string) => new ClientRequest(options) };
