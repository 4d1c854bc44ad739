import { EventEmitter } from "node:events";
import type { ClientRequestConstructorOptions } from "electron";
import { vi } from "vitest";
import type { SendRequest } from "../server/http-exchange";

/** Electron's HTTP client for tests with fake timers. The test answers each request itself, piece by piece. */
export function scriptedNet() {
  const requests: ScriptedRequest[] = [];
  const send = ((options: ClientRequestConstructorOptions) => {
    const request = new ScriptedRequest(options);
    requests.push(request);
    return request;
  }) as unknown as SendRequest;
  return { send, requests, last: () => requests.at(-1) as ScriptedRequest };
}

export class ScriptedRequest extends EventEmitter {
  readonly abort = vi.fn();
  readonly end = vi.fn();
  readonly write = vi.fn();

  constructor(readonly options: ClientRequestConstructorOptions) {
    super();
  }

  /** Starts the response. Emit "data", "end" or "error" on the returned object. */
  respond(statusCode: number, headers: Record<string, string> = {}): EventEmitter {
    const response = Object.assign(new EventEmitter(), { statusCode, headers, pause() {}, resume() {} });
    this.emit("response", response);
    return response;
  }
}
