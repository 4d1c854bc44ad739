import { KEY_REQUEST_MARKER } from "../../../src/page-api/hosts";
import { isRecord } from "../../../src/page-api/is-record";
import type { KeyedPath } from "../../../src/page-api/writes";
import { awakeNow } from "../when";
import { apiClient, idempotent, soonOrFailed } from "./api-client";

export interface AccountFigures {
  balance?: number | null;
  equity?: number | null;
  margin?: number | null;
  freeMargin?: number | null;
  profit?: number | null;
  currency?: string | null;
}

export type ServerTicks =
  | readonly ({ symbol: string; bid: number; ask: number } | null)[]
  | Readonly<Record<string, { bid: number; ask: number } | null>>;

/** A MetaTrader account in the server's bridge data. Each field may be missing, because the data isn't checked. */
export interface BridgeDataConnection {
  connectionId?: string;
  id?: string;
  platform?: string;
  broker?: string;
  accountLabel?: string;
  currency?: string;
  status?: string;
  account?: AccountFigures | null;
  positions?: Record<string, unknown>[];
  orders?: Record<string, unknown>[];
  ticks?: ServerTicks | null;
  kursfrischeServer?: unknown;
}

/** The answer of GET /api/bridge/data. Only the ids and names of the accounts are checked (see `withReadableNames`). */
export interface BridgeData {
  connected?: boolean;
  state?: string;
  connections?: BridgeDataConnection[];
}

/** Returns the accounts in the answer, without invalid entries. */
export const connectionsOf = ({ connections }: BridgeData): BridgeDataConnection[] =>
  Array.isArray(connections) ? connections.filter(isRecord) : [];

/** Returns the account's id, which the server sends in one of two fields. */
export const idOfBridgeData = (entry: BridgeDataConnection): string | undefined => entry.connectionId || entry.id;

const IDS = ["connectionId", "id"] as const;
const NAMES = ["platform", "broker", "accountLabel", "currency"] as const;

/** Converts numeric ids to strings and removes invalid ids and names, so that every view can show them safely. */
function withReadableNames(data: BridgeData): BridgeData {
  if (!Array.isArray(data?.connections)) return data;
  const connections = data.connections.map((entry) => {
    if (!isRecord(entry)) return entry;
    const readable: BridgeDataConnection = { ...entry };
    for (const name of IDS) if (typeof entry[name] === "number") readable[name] = String(entry[name]);
    for (const name of [...IDS, ...NAMES]) if (typeof readable[name] !== "string") delete readable[name];
    return readable;
  });
  return { ...data, connections };
}

export const bridgeApi = {
  data: () => soonOrFailed(apiClient.get<BridgeData>("/api/bridge/data").then(withReadableNames)),
  status: () => apiClient.get("/api/bridge/status"),
  /**
   * Only here to complete the list of routes: no code calls this function, and it would always reject. Only the main
   * process may request a bridge key, because the page must not see the key.
   */
  issueKey: (label?: string) =>
    apiClient.post("/api/bridge/keys/issue", label ? { label } : {}, { "X-Requested-With": KEY_REQUEST_MARKER }),
};

export interface RelayedOrder {
  connectionId: string;
  symbol: string;
  side: "buy" | "sell";
  volume: number;
  sl?: number;
  tp?: number;
}

export interface RelayedClose {
  connectionId: string;
  ticket: string | number;
  volume?: number;
}

export interface RelayedModify {
  connectionId: string;
  ticket: string | number;
  sl?: number;
  tp?: number;
}

export interface BridgeCommandResult {
  commandId: string;
  success: boolean;
  message?: string;
}

const command =
  <B>(path: KeyedPath<"POST">) =>
  (body: B, key: string) =>
    apiClient.post<{ commandId: string }>(path, body, idempotent(key));

/** Sends MetaTrader commands through the server to another computer. The server runs only one command for each key. */
export const bridgeCommandsApi = {
  order: command<RelayedOrder>("/api/bridge/order"),
  closePosition: command<RelayedClose>("/api/bridge/close-position"),
  modify: command<RelayedModify>("/api/bridge/modify"),
  results: () => apiClient.get<{ results: BridgeCommandResult[] }>("/api/bridge/results"),
};

/** Waits for a command's result. Returns null if the outcome is unknown, which doesn't mean that the command failed. */
export async function waitForCommandResult(
  commandId: string,
  timeoutMs = 10_000,
  intervalMs = 500,
  signal?: AbortSignal,
): Promise<BridgeCommandResult | null> {
  // Use `awakeNow`, because the computer's clock can be changed, and the computer can sleep, during the wait.
  const wait = { end: awakeNow() + timeoutMs };
  waits.add(wait);
  try {
    while (awakeNow() < wait.end) {
      if (signal?.aborted) return null;
      try {
        const limit = Math.min(ANSWER_MS, wait.end - awakeNow());
        const { results } = await soonOrFailed(latestResults(intervalMs), limit);
        if (signal?.aborted) return null;
        const found = results.find((result) => result.commandId === commandId);
        if (found) {
          // The bridge carries out commands one after the other. So each result starts the time limit of all later
          // commands again.
          const all = [...waits];
          for (const later of all.slice(all.indexOf(wait) + 1)) later.end = awakeNow() + timeoutMs;
          return found;
        }
      } catch {
        // Ignore the error: the next round of the loop sends the request again.
      }
      await pause(intervalMs, signal);
    }
    return null;
  } finally {
    waits.delete(wait);
    if (waits.size === 0) latest = undefined;
  }
}

/** The time limit for one request, so that a lost answer doesn't hold up all waiting commands. */
const ANSWER_MS = 3000;

/** The commands whose results are awaited, the oldest first. */
const waits = new Set<{ end: number }>();
let latest: { asked: number; answer: ReturnType<typeof bridgeCommandsApi.results> } | undefined;

/** Returns the latest results of all commands. All callers that wait for a result share the same request. */
function latestResults(maxAgeMs: number) {
  const now = awakeNow();
  if (!latest || now - latest.asked >= maxAgeMs) latest = { asked: now, answer: bridgeCommandsApi.results() };
  return latest.answer;
}

function pause(ms: number, signal?: AbortSignal): Promise<void> {
  if (signal?.aborted) return Promise.resolve();
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer);
      signal?.removeEventListener("abort", end);
      resolve();
    };
    const timer = setTimeout(end, ms);
    signal?.addEventListener("abort", end, { once: true });
  });
}
