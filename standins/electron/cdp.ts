import { EventEmitter } from "node:events";
import type { Readable, Writable } from "node:stream";
import type { CDPSession } from "playwright-core";

/** A connection to the browser or to one of its pages, with the types of the debugging protocol. */
export type Session = Pick<CDPSession, "send" | "on" | "once">;

interface Message {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
}

/**
 * Controls Chromium with its debugging protocol, over the two pipes that the browser was started with. Other processes
 * can't use the pipes. The browser exits when they close, so it never outlives the main process.
 */
export class CdpPipe {
  readonly browser: Session;
  private readonly sessions = new Map<string, EventEmitter>();
  private readonly waiting = new Map<number, { resolve(result: unknown): void; reject(error: Error): void }>();
  private lastId = 0;

  constructor(
    private readonly output: Writable,
    input: Readable,
  ) {
    this.browser = this.session("");
    output.on("error", () => {});
    let parts: Buffer[] = [];
    input.on("data", (chunk: Buffer) => {
      let start = 0;
      for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
        parts.push(chunk.subarray(start, end));
        start = end + 1;
        const text = Buffer.concat(parts).toString();
        parts = [];
        this.receive(JSON.parse(text));
      }
      if (start < chunk.length) parts.push(chunk.subarray(start));
    });
    input.on("close", () => {
      for (const { reject } of this.waiting.values()) reject(new Error("The browser has ended"));
      this.waiting.clear();
    });
  }

  session(sessionId: string): Session {
    const events = this.sessions.get(sessionId) ?? new EventEmitter();
    this.sessions.set(sessionId, events);
    const send = (method: string, params: unknown = {}) =>
      new Promise((resolve, reject) => {
        const id = ++this.lastId;
        this.waiting.set(id, { resolve, reject });
        this.output.write(`${JSON.stringify({ id, method, params, ...(sessionId && { sessionId }) })}\0`);
      });
    return Object.assign(events, { send }) as unknown as Session;
  }

  forget(sessionId: string): void {
    this.sessions.delete(sessionId);
  }

  private receive({ id, sessionId = "", method, params, result, error }: Message): void {
    if (method) {
      this.sessions.get(sessionId)?.emit(method, params);
      return;
    }
    const call = this.waiting.get(id ?? 0);
    this.waiting.delete(id ?? 0);
    if (error) call?.reject(new Error(error.message));
    else call?.resolve(result);
  }
}
