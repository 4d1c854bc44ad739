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

/** As the browser does: what is more than six at a host waits, unless the program lifted the limit for its domain. */
const limited = new Agent({ keepAlive: true, maxSockets: 6 });
const unlimited = new Agent({ keepAlive: true });
const LIFT = "--ignore-connections-limit=";
/** The name that the proxy has accepted or refused last; it goes with every request from then on. */
let proxyUser = "";

function agentFor({ hostname }: URL): Agent {
  const domains = chromium.switches.flatMap((text) =>
    text.startsWith(LIFT) ? text.slice(LIFT.length).split(",") : [],
  );
  return domains.some((domain) => `.${hostname}`.endsWith(`.${domain}`)) ? unlimited : limited;
}

/** The host's HTTP client: the cookies and the name resolution of the windows. */
class ClientRequest
  extends EventEmitter
  implements Pick<RealRequest, "setHeader" | "abort" | "followRedirect" | "chunkedEncoding">
{
  chunkedEncoding = false;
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
    // Throws at once for what is no address.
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

  /** Only while "redirect" is being told. */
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
        // As the browser does: on a kept connection the server may just have closed it. It may also have taken the
        // request, and takes it again until no kept connection is left; so what must happen once needs a key.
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
      // The host must see the session in the store before it reads the answer.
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

  /** Whoever stands between asks. Without a name the browser gives the request up. */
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

/** Names that end in `.test` lead to the world's port, where its own certificate counts; the checks stay. */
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
