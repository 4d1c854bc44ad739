import type { IncomingMessage, ServerResponse } from "node:http";
import { setTimeout as wait } from "node:timers/promises";

export interface Answer {
  status?: number;
  headers?: Record<string, string | string[]>;
  /** Strings and bytes are sent unchanged, other values as JSON. Default: an empty body. */
  body?: unknown;
}

/**
 * How a request fails. If `status`, `body`, `hang` and `drop` are missing, the request still gets its normal answer.
 */
export interface Fault extends Answer {
  delayMs?: number;
  /** True if the request never gets an answer. */
  hang?: boolean;
  /** True if the connection is closed before the request is handled. */
  drop?: boolean;
  /** True if the request is handled, but the connection is closed before the answer is sent. */
  loseAnswer?: boolean;
  /**
   * True if the request is handled before it is answered with `status` and `body`. Default: the request isn't handled.
   */
  afterwards?: boolean;
  /** The number of requests that fail. Default: all requests until `mend` is called. */
  times?: number;
}

/**
 * Faults by route: "/api/alerts" for all methods, "PUT /api/alerts" for one method, "*" for routes without a fault of
 * their own.
 */
export class Faults {
  private readonly faults = new Map<string, Fault>();

  fail(route: string, fault: Fault): void {
    this.faults.set(route, { ...fault });
  }

  /** Removes the fault of this route. Default: removes all faults. */
  mend(route?: string): void {
    if (route === undefined) this.faults.clear();
    else this.faults.delete(route);
  }

  take(method: string, path: string): Fault | undefined {
    const key = [`${method} ${path}`, path, "*"].find((route) => this.faults.has(route));
    const fault = key === undefined ? undefined : this.faults.get(key);
    if (key !== undefined && fault?.times !== undefined && --fault.times <= 0) this.faults.delete(key);
    return fault;
  }
}

/**
 * Answers a request with the result of `route`, or with the fault that is set for its path. `route` returns undefined
 * if it has written the answer itself.
 */
export async function answer(
  request: IncomingMessage,
  response: ServerResponse,
  faults: Faults,
  route: () => Answer | undefined | Promise<Answer | undefined>,
): Promise<void> {
  const fault = faults.take(request.method ?? "GET", pathOf(request));
  if (fault?.delayMs) await wait(fault.delayMs);
  if (fault?.hang) return;
  if (fault?.drop) return void response.destroy();
  const answersItself = fault && ("status" in fault || "body" in fault);
  if (answersItself && fault.afterwards) await route();
  const made = answersItself ? ("body" in fault ? fault : gatewayPage(fault)) : await route();
  if (fault?.loseAnswer) return void response.destroy();
  if (made) send(response, made);
}

/** If the server is down, the gateway in front of it answers with a web page. */
const gatewayPage = (fault: Answer): Answer =>
  Number(fault.status) < 502
    ? fault
    : { headers: { "Content-Type": "text/html" }, body: "<h1>Bad Gateway</h1>", ...fault };

export function send(response: ServerResponse, { status = 200, headers, body }: Answer): void {
  const plain = typeof body === "string" || body instanceof Uint8Array || body === undefined;
  response.writeHead(status, { ...(plain ? {} : { "Content-Type": "application/json; charset=utf-8" }), ...headers });
  response.end(plain ? body : JSON.stringify(body));
}

export const addressOf = (request: IncomingMessage) => new URL(request.url ?? "/", "https://host");
export const pathOf = (request: IncomingMessage) => addressOf(request).pathname;

export async function readBody(request: IncomingMessage): Promise<string> {
  const pieces: Buffer[] = [];
  for await (const piece of request) pieces.push(piece as Buffer);
  return Buffer.concat(pieces).toString("utf8");
}
