import { startLimit } from "../../page-api/limit";
import type { BridgeLog } from "../log/bridge-log";
import { ergebnisKurz } from "../log/log-quiet";
import { redactedStart } from "../log/redact";
import { type BridgeResponse, encodeRequest } from "./bridge-protocol";

const RPC_CALL_TIMEOUT_MS = 15_000;

interface Call {
  id: number;
  method: string;
  since: number;
  /** Starts the time limit again. */
  renewLimit: () => void;
  endLimit: () => void;
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
}

/**
 * The requests that wait for the bridge's response. Ids are never reused, so that a late response can't match another
 * request.
 */
export class BridgeCalls {
  private readonly _open = new Map<string, Call>();
  private _nextId = 1;

  constructor(private readonly _log: Pick<BridgeLog, "log" | "warn">) {}

  send(method: string, params: Record<string, unknown>, write: (text: string) => void): Promise<unknown> {
    const number = this._nextId++;
    const id = String(number);
    return new Promise((resolve, reject) => {
      const fail = (error: Error) => this._take(id)?.reject(error);
      const limit = () => startLimit(RPC_CALL_TIMEOUT_MS, () => fail(new Error(`RPC timeout: method=${method}`)));
      const call: Call = {
        id: number,
        method,
        since: Date.now(),
        renewLimit() {
          call.endLimit();
          call.endLimit = limit();
        },
        endLimit: limit(),
        resolve,
        reject,
      };
      this._open.set(id, call);
      this._log.log("bridge.rpc", `→ call id=${id} method=${method}`, params);
      try {
        write(encodeRequest(id, method, params));
      } catch (error) {
        fail(error as Error);
      }
    });
  }

  /** Completes the request with this response. Ignores responses without a waiting request, such as late ones. */
  settle({ id, result, error }: BridgeResponse): void {
    const call = this._take(String(id));
    if (!call) return;
    if (call.method === "trade") this._renewTradesAfter(call);
    const about = `id=${id} method=${call.method} ms=${Date.now() - call.since}`;
    if (error) {
      const message = typeof error.message === "string" ? error.message : "";
      this._log.warn("bridge.rpc", `← error ${about}`, { ...error, message: redactedStart(message) });
      call.reject(Object.assign(new Error(message || "rpc error"), { code: error.code, rpc: true }));
    } else {
      this._log.log("bridge.rpc", `← result ${about}`, ergebnisKurz(result));
      call.resolve(result);
    }
  }

  /**
   * The bridge carries out orders one after the other. With a slow broker, the last of many closes waits longer than a
   * single order may. So each answer starts the time limit of all later orders again.
   */
  private _renewTradesAfter({ id }: Call): void {
    for (const call of this._open.values()) if (call.method === "trade" && call.id > id) call.renewLimit();
  }

  /** Returns the methods of all requests that the bridge hasn't answered yet. */
  open(): string[] {
    return [...this._open.values()].map(({ method }) => method);
  }

  failAll(message: string): void {
    for (const id of [...this._open.keys()]) this._take(id)?.reject(new Error(message));
  }

  private _take(id: string): Call | undefined {
    const call = this._open.get(id);
    call?.endLimit();
    this._open.delete(id);
    return call;
  }
}
