import { randomUUID } from "node:crypto";
import { KEY_REQUEST_MARKER } from "../../src/page-api/hosts";
import type { MtTradeCommand } from "../../src/page-api/types";
import type { MtAccounts, MtTradeResult } from "../bridge/accounts";
import type { Answer } from "../http";
import type { Clock } from "../types";
import { type Call, isoTime, type Routes, refuse, text } from "./routes";
import type { User, Users } from "./users";

/** How the server forwards commands to a bridge on another computer. */
export interface Relay {
  /**
   * The time in ms until an accepted command is executed. A change also affects the commands that are already waiting.
   */
  delayMs: number;
  /** True if the user's other computer is switched off, so the server can't reach the bridge there. */
  offline: boolean;
  /** The time in ms until which the user's other computer has uploaded its candles. Default: it always uploads them. */
  candlesUntil: number;
}

export interface BridgeRoutesParts {
  accounts: MtAccounts;
  clock: Clock;
  users: Users;
  relay: Relay;
  /** Returns true if this computer's bridge is connected to the server with a valid key. */
  isBridgeConnected(): boolean;
}

const KEPT_RESULTS = 200;

export function bridgeRoutes({ accounts, clock, users, relay, isBridgeConnected }: BridgeRoutesParts): Routes {
  const results: { userId: string; commandId: string; success: boolean; message: string }[] = [];
  const commandIds = new Map<string, string>();

  function connectionsOf(user: User): Record<string, unknown>[] {
    if (user !== users.demo) return [];
    const remote = new Set(accounts.remoteIds());
    return accounts.serverConnections({ local: isBridgeConnected() }).map((entry) => {
      if (!remote.has(idOf(entry))) return entry;
      // The server names an account by either of the two fields.
      const { connectionId: id, ...data } = entry;
      return { ...data, id, ...(relay.offline && { status: "offline" }) };
    });
  }
  const isConnected = (user: User) => user === users.demo && (isBridgeConnected() || !relay.offline);

  function status({ user }: Call): Answer {
    const connections = connectionsOf(user).map((entry) => {
      const { platform, broker, accountLabel, status } = entry;
      return { id: idOf(entry), platform, broker, accountLabel, status };
    });
    const hasKey = user.bridgeKeys.length > 0;
    const state = isConnected(user) ? "connected" : hasKey ? "offline" : "not_setup";
    return {
      body: {
        status: state,
        lastSeenAt: state === "connected" ? isoTime(clock.now()) : null,
        queued: 0,
        hasKey,
        connections,
      },
    };
  }

  /**
   * Answers immediately with the command's id, under which the result is listed later. A repeated request has the same
   * idempotency key. It gets the first id again, so the command runs only once.
   */
  function command(call: Call, build: (body: Record<string, unknown>) => Partial<MtTradeCommand> | null): Answer {
    const { user, body, request } = call;
    const connectionId = text(body.connectionId);
    const known = connectionsOf(user).some((entry) => idOf(entry) === connectionId);
    const fields = build(body);
    if (!known) return refuse(400, "unknown_connection");
    if (!fields) return refuse(400, "invalid_body");
    if (relay.offline && accounts.remoteIds().includes(connectionId)) return refuse(409, "connection_offline");
    const key = text(request.headers["x-idempotency-key"]) || randomUUID();
    const before = commandIds.get(`${user.id} ${key}`);
    if (before) return { body: { commandId: before } };
    const commandId = randomUUID();
    commandIds.set(`${user.id} ${key}`, commandId);
    const accepted = performance.now();
    const travels = setInterval(() => {
      if (performance.now() - accepted < relay.delayMs) return;
      clearInterval(travels);
      const trade = { ...fields, connection_id: connectionId, command_id: key } as MtTradeCommand;
      // List only the broker's words, because the real server needn't pass on MetaTrader's code.
      const { success, message } = carryOut(accounts, trade);
      results.push({ userId: user.id, commandId, success, message });
      if (results.length > KEPT_RESULTS) results.shift();
    }, 10).unref();
    return { body: { commandId } };
  }

  return {
    "GET /api/bridge/status": status,
    "GET /api/bridge/data": ({ user }) => ({
      body: { connected: isConnected(user), connections: connectionsOf(user) },
    }),
    "POST /api/bridge/keys/issue": ({ user, request }) =>
      request.headers["x-requested-with"] === KEY_REQUEST_MARKER
        ? { body: { bridgeKey: users.issueBridgeKey(user) } }
        : refuse(403, "csrf_blocked"),
    "POST /api/bridge/order": (call) =>
      command(call, ({ side, symbol, volume, sl, tp }) =>
        (side === "buy" || side === "sell") && text(symbol) && isAmount(volume)
          ? { action: side, symbol: text(symbol), volume, ...levels(sl, tp) }
          : null,
      ),
    "POST /api/bridge/close-position": (call) =>
      command(call, ({ ticket, volume }) =>
        ticket ? { action: "close", ticket: String(ticket), ...(isAmount(volume) ? { volume } : {}) } : null,
      ),
    "POST /api/bridge/modify": (call) =>
      command(call, ({ ticket, sl, tp }) =>
        ticket && (isAmount(sl) || isAmount(tp))
          ? { action: "modify", ticket: String(ticket), ...levels(sl, tp) }
          : null,
      ),
    "GET /api/bridge/results": ({ user }) => ({
      body: {
        results: results
          .filter(({ userId }) => userId === user.id)
          .map(({ commandId, success, message }) => ({ commandId, success, message })),
      },
    }),
  };
}

/** Executes a command. If the account has been disconnected in the meantime, returns a failure instead of throwing. */
function carryOut(accounts: MtAccounts, trade: MtTradeCommand): MtTradeResult {
  try {
    return accounts.trade(trade);
  } catch (error) {
    return { success: false, message: error instanceof Error ? error.message : String(error) };
  }
}

const idOf = (connection: Record<string, unknown>) => text(connection.connectionId ?? connection.id);

const isAmount = (value: unknown): value is number => typeof value === "number" && Number.isFinite(value) && value > 0;

const levels = (sl: unknown, tp: unknown) => ({
  ...(isAmount(sl) ? { sl } : {}),
  ...(isAmount(tp) ? { tp } : {}),
});
