import type { IncomingMessage, ServerResponse } from "node:http";
import { setTimeout as wait } from "node:timers/promises";

export interface Answer {
  status?: number;
  headers?: Record<string, string | string[]>;
  /** A record is sent as JSON, a text or bytes as they are; absent for an empty body. */
  body?: unknown;
}

/** What a route does wrong. Without `status`, `body`, `hang` and `drop` the route itself still answers. */
export interface Fault extends Answer {
  delayMs?: number;
  /** Never answers. */
  hang?: boolean;
  /** Breaks the connection before anything is done. */
  drop?: boolean;
  /** Does what was asked and then breaks the connection. */
  loseAnswer?: boolean;
  /** Does what was asked and then answers as the fault says. */
  afterwards?: boolean;
  /** How many requests it meets; all until `mend` when absent. */
  times?: number;
}

/** Faults by route: "/api/alerts" for every method, "PUT /api/alerts" for one, "*" for all that have none of their own. */
export class Faults {
  private readonly faults = new Map<string, Fault>();

  fail(route: string, fault: Fault): void {
    this.faults.set(route, { ...fault });
  }

  /** Ends the faults of one route, or all. */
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

/** Answers a request by its route, or by the fault that was set for it. Undefined when the route answers by itself. */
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
  const made = answersItself ? fault : await route();
  if (fault?.loseAnswer) return void response.destroy();
  if (made) send(response, made);
}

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
