import { latest } from "../../page-api/latest";
import { steadyNow } from "../../page-api/steady-clock";
import type { ServerBridgeConnection, ServerBridgeStatus } from "../../page-api/types";
import { APP_URL, BRIDGE_STATUS_PATH, STATUSBAR_POLL_INTERVAL_MS } from "../config";
import { isSignedOut, resultOf } from "./api-bridge";
import { exchange, type SendRequest } from "./http-exchange";
import { hasProxyTurnedAway } from "./proxy-login";

type Listener = (status: ServerBridgeStatus) => void;

/** Asks the server every few seconds for the status of the user's bridge. */
export class StatusPoller {
  private _timer: NodeJS.Timeout | null = null;
  private _last: ServerBridgeStatus = record("unknown", null);
  private readonly _listeners = new Set<Listener>();
  private readonly _question = latest();
  private _running = 0;

  constructor(private readonly _send?: SendRequest) {}

  start(): void {
    if (this._timer) return;
    void this.refresh();
    // Don't send a request while another one is running. Only the answer to the newest request counts, so if a slow
    // server got new requests all the time, all its answers would be ignored.
    this._timer = setInterval(() => this._running === 0 && void this.refresh(), STATUSBAR_POLL_INTERVAL_MS);
  }

  stop(): void {
    if (this._timer) clearInterval(this._timer);
    this._timer = null;
  }

  async refresh(): Promise<ServerBridgeStatus> {
    const since = steadyNow();
    const isNewest = this._question();
    this._running += 1;
    const answer = await this._ask().finally(() => {
      this._running -= 1;
    });
    if (!isNewest()) return this._last;
    const isTurnedAway = answer.state === "error" && hasProxyTurnedAway(since);
    const status = isTurnedAway ? { ...answer, isTurnedAway } : answer;
    this._last = status;
    for (const listener of [...this._listeners]) {
      try {
        listener(status);
      } catch {
        // Ignore the error, because the other listeners must still be called.
      }
    }
    return status;
  }

  getLast(): ServerBridgeStatus {
    return this._last;
  }

  /** Registers a listener and calls it at once with the last status. Returns a function that ends the subscription. */
  onUpdate(listener: Listener): () => void {
    this._listeners.add(listener);
    listener(this._last);
    return () => this._listeners.delete(listener);
  }

  private async _ask(): Promise<ServerBridgeStatus> {
    const url = APP_URL + BRIDGE_STATUS_PATH;
    const bounds = { timeoutMs: 15_000, maxBytes: 1024 * 1024 };
    const answer = await exchange({ url, cookies: true, cache: "no-cache", ...bounds }, this._send);
    if (answer.failure) {
      const message = answer.failure === "timeout" ? "timeout" : answer.message || "Netzwerk-Fehler";
      return record("error", Date.now(), message);
    }
    if (isSignedOut(resultOf(answer))) return record("logged_out", Date.now());
    if (answer.status < 200 || answer.status > 299) return record("error", Date.now(), `HTTP ${answer.status}`);
    return mapResponse(answer.body.toString("utf8"), Date.now());
  }
}

export const statusPoller = new StatusPoller();

export function mapResponse(body: string, fetchedAt: number): ServerBridgeStatus {
  const answer = parseObject(body);
  if (!answer) return record("unknown", fetchedAt);
  const connections = Array.isArray(answer.connections) ? answer.connections.map(connectionOf) : [];
  const state = typeof answer.status === "string" ? answer.status : connections.length === 0 ? "not_setup" : "offline";
  return {
    state: state as ServerBridgeStatus["state"],
    online: state === "connected" || connections.some(({ status }) => status === "connected"),
    connections,
    fetchedAt,
    message: typeof answer.message === "string" ? answer.message : null,
  };
}

/** Reads a connection. Only a missing field gets a default, so an empty label stays empty. */
function connectionOf(entry: Record<string, unknown> | null): ServerBridgeConnection {
  const { id, connectionId, broker, brokerType, platform, accountLabel, label, status } = entry ?? {};
  return {
    id: String(id ?? connectionId ?? ""),
    broker: String(broker ?? brokerType ?? ""),
    platform: String(platform ?? ""),
    label: String(accountLabel ?? label ?? broker ?? "Verbindung"),
    status: String(status ?? "offline"),
  };
}

function record(
  state: ServerBridgeStatus["state"],
  fetchedAt: number | null,
  message: string | null = null,
): ServerBridgeStatus {
  return { state, online: false, connections: [], fetchedAt, message };
}

function parseObject(text: string): Record<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(text);
    return typeof value === "object" && value !== null ? (value as Record<string, unknown>) : null;
  } catch {
    return null;
  }
}
