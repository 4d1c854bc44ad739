import { isRecord } from "../../../src/page-api/is-record";
import { refusalOf } from "../../../src/page-api/refusal";
import { wait } from "../wait";
import { steadyNow } from "../when";
import { type ApiError, apiClient, idempotent, soonOrFailed, statusOf } from "./api-client";
import { Confirmed } from "./confirmed";
import type {
  CryptoEntriesAnswer,
  CryptoHoldingsAnswer,
  CryptoMeta,
  CryptoOpenOrder,
  CryptoOrderInfo,
  CryptoOrderReply,
  CryptoOrderRequest,
  CryptoPlanOrder,
  CryptoPlanOrderRequest,
  CryptoPlanReply,
  CryptoPositionsReply,
  LeverageReply,
  LeverageRequest,
  MakerRunRequest,
  ServerMakerRun,
} from "./crypto-types";
import { type AccountTopic, exchangeWrites } from "./exchange-writes";
import { LIST_LAG_MS } from "./list-lag";

export interface CryptoConnectionInfo {
  exchange: string;
  exchangeName: string;
  status: string;
  label?: string | null;
  lastSeenAt?: string | null;
  tier?: "verified" | "community";
}

export interface ExchangeKeys {
  exchange: string;
  apiKey: string;
  apiSecret: string;
  /** Only set for exchanges that require a passphrase. */
  passphrase?: string;
}

/** Connects and lists exchange accounts. The server stores their API keys and never sends them back to the page. */
export const cryptoConnectionsApi = {
  exchanges: () =>
    apiClient.get<{
      exchanges: { type: string; implemented: boolean; requiresPassphrase: boolean }[];
      all: string[];
    }>("/api/crypto/exchanges"),
  status: async () => {
    const none = { exchange: null, exchangeName: null, label: null };
    try {
      const answer = await apiClient.get<{
        exchange: string;
        exchangeName: string;
        connection?: { label?: string | null } | null;
      }>("/api/crypto/account");
      const { exchange, exchangeName, connection } = answer;
      return { connected: true, exchange, exchangeName, label: connection?.label ?? null };
    } catch (error) {
      const status = statusOf(error);
      if (refusalOf(error)?.status === 409) return { connected: false, ...none };
      if (status === 500 || status === 502) return { connected: true, ...none };
      throw error;
    }
  },
  connect: async (keys: ExchangeKeys) => {
    const answer = await apiClient.post<{ nurLesen?: boolean }>("/api/crypto/connect", keys);
    await untilListed(keys.exchange, true);
    return answer;
  },
  connections: () =>
    soonOrFailed(apiClient.get<{ ok: boolean; connections: CryptoConnectionInfo[] }>("/api/crypto/connections")),
  disconnect: async (exchange?: string) => {
    await apiClient.del(`/api/crypto/connect${query({ exchange })}`);
    if (exchange) await untilListed(exchange, false);
  },
};

const LIST_LOOK_PAUSE_MS = 500;

/**
 * Waits until the server's list shows that an exchange was linked or unlinked, because the list may be a few seconds
 * late. Otherwise, the dialog would show the old state again, and an unlinked account would return for a moment.
 */
async function untilListed(exchange: string, isLinked: boolean): Promise<void> {
  const changedAt = steadyNow();
  while (steadyNow() - changedAt < LIST_LAG_MS) {
    const answer = await cryptoConnectionsApi.connections().catch(() => null);
    if (!Array.isArray(answer?.connections)) return;
    if (answer.connections.some((connection) => connection?.exchange === exchange) === isLinked) return;
    await wait(LIST_LOOK_PAUSE_MS);
  }
}

/** Always rejects. Call this instead of sending a request without an exchange: the server would choose one itself. */
export const rejectExchangeMissing = (): Promise<never> =>
  Promise.reject({
    status: 400,
    message: "boerse_fehlt",
    data: { error: "exchange_required" },
  } satisfies ApiError);

type Market = "spot" | "futures";

export const TRADE = "/api/crypto/trade";

/** Rejects if the server refused the request in an answer with HTTP status 200, so that it never counts as done. */
export async function unlessRefused<T>(answer: Promise<T>): Promise<T> {
  const body: unknown = await answer;
  if (!isRecord(body) || body.ok !== false) return body as T;
  const message = typeof body.error === "string" ? body.error : "refused";
  throw { status: 200, message, data: body } satisfies ApiError;
}

/** Sends a request that may change an exchange account. Then tells `exchangeWrites`, so that views load new data. */
export async function write<T>(
  exchange: string | undefined,
  about: readonly AccountTopic[],
  send: () => Promise<T>,
): Promise<T> {
  if (typeof exchange !== "string" || exchange.trim() === "") return rejectExchangeMissing();
  try {
    return await send();
  } finally {
    exchangeWrites.send({ exchange, about });
  }
}

/** The confirmed changes of single orders, stops and targets: the new fields, or null after a cancel. */
const changes = new Confirmed<Record<string, unknown> | null>();
const leverages = new Confirmed<LeverageReply>();

const keyAt = (exchange: string | undefined, id: unknown) => `${exchange?.trim().toLowerCase()} ${id}`;

/** Changes or cancels an order, stop or target. From then on, `withChanges` applies `change` to the server's lists. */
export async function changeListed(
  exchange: string,
  orderId: string,
  change: Record<string, unknown> | null,
  send: () => Promise<unknown>,
): Promise<unknown> {
  const answer = await unlessRefused(send());
  changes.note(keyAt(exchange, orderId), change);
  return answer;
}

/** Returns the answer with all confirmed changes in its list `name`, because the server may list them later. */
export const withChanges = <T>(exchange: string | undefined, name: keyof T, asked: Promise<T>): Promise<T> =>
  changes.addTo(asked, (answer, late) => {
    const list: unknown = isRecord(answer) && answer[name as string];
    if (!Array.isArray(list)) return answer;
    const changed = list.flatMap((entry: unknown) => {
      const change = isRecord(entry) ? late.get(keyAt(exchange, entry.orderId)) : undefined;
      return change === null ? [] : [change ? { ...(entry as object), ...change } : entry];
    });
    return { ...answer, [name]: changed };
  });

/** Returns the pair's data with the leverage that was just set. */
const withSetLeverage = (key: string, asked: Promise<CryptoMeta>): Promise<CryptoMeta> =>
  leverages.addTo(asked, (answer, late) =>
    isRecord(answer?.futures) ? { ...answer, futures: { ...answer.futures, ...late.get(key) } } : answer,
  );

/** The data that an order or a cancellation changes. "terms" contains the free margin. */
const ORDER_CHANGES: readonly AccountTopic[] = ["orders", "positions", "terms"];
const CANCEL_CHANGES: readonly AccountTopic[] = ["orders", "terms"];

export const cryptoTradeApi = {
  meta: (symbol: string, market: Market, exchange?: string, signal?: AbortSignal) =>
    withSetLeverage(
      keyAt(exchange, symbol),
      apiClient.get<CryptoMeta>(`${TRADE}/meta${query({ symbol, market, exchange })}`, signal),
    ),
  positions: (exchange?: string, signal?: AbortSignal) =>
    apiClient.get<CryptoPositionsReply>(`${TRADE}/positions${query({ exchange })}`, signal),
  symbols: (exchange?: string, signal?: AbortSignal) =>
    apiClient.get<{ spot: string[]; futures: string[]; unvollstaendig?: boolean }>(
      `${TRADE}/symbols${query({ exchange })}`,
      signal,
    ),
  balances: (exchange?: string, signal?: AbortSignal) =>
    apiClient.get<{
      ok: boolean;
      buckets: { type: string; usdtValue: number | null }[];
      totalUsdt: number;
      totalComplete: boolean;
    }>(`/api/crypto/account/balances${query({ exchange })}`, signal),
  holdings: (symbol: string, exchange?: string, signal?: AbortSignal) =>
    apiClient.get<CryptoHoldingsAnswer>(`${TRADE}/holdings${query({ symbol, exchange })}`, signal),
  orders: (filter: { exchange?: string; market?: Market; symbol?: string } = {}) =>
    withChanges(
      filter.exchange,
      "orders",
      apiClient.get<{ ok: boolean; exchange: string; orders: CryptoOpenOrder[] }>(
        `${TRADE}/orders${formQuery([
          ["exchange", filter.exchange],
          ["market", filter.market],
          ["symbol", filter.symbol],
        ])}`,
      ),
    ),
  placeOrder: (request: CryptoOrderRequest, key: string, about = ORDER_CHANGES) =>
    write(request.exchange, about, () =>
      unlessRefused(apiClient.post<CryptoOrderReply>(`${TRADE}/order`, request, idempotent(key))),
    ),
  planOrders: (filter: { exchange?: string; symbol?: string } = {}) =>
    withChanges(
      filter.exchange,
      "plans",
      apiClient.get<{ ok: boolean; exchange: string; plans: CryptoPlanOrder[] }>(
        `${TRADE}/plan-order${formQuery([
          ["exchange", filter.exchange],
          ["symbol", filter.symbol],
        ])}`,
      ),
    ),
  placePlanOrder: (request: CryptoPlanOrderRequest, key: string) =>
    write(request.exchange, ["orders"], () =>
      unlessRefused(apiClient.post<CryptoPlanReply>(`${TRADE}/plan-order`, request, idempotent(key))),
    ),
  cancelPlanOrder: (symbol: string, orderId: string, exchange: string) =>
    write(exchange, ["orders"], () =>
      changeListed(exchange, orderId, null, () =>
        apiClient.del(`${TRADE}/plan-order${query({ symbol, orderId, exchange })}`),
      ),
    ),
  orderInfo: (symbol: string, clientOid: string, exchange?: string) =>
    apiClient.get<CryptoOrderInfo>(`${TRADE}/order-info${query({ symbol, clientOid, exchange })}`),
  einstiege: (symbol: string, exchange?: string) =>
    apiClient.get<CryptoEntriesAnswer>(`${TRADE}/einstiege${query({ symbol, exchange })}`),
  nachzieherStart: (request: MakerRunRequest) =>
    write(request.exchange, ["orders"], () =>
      apiClient.post<{ id: string }>(`${TRADE}/maker-nachzieher`, { aktion: "start", ...request }),
    ),
  nachzieherStopp: (id?: string) =>
    apiClient.post(`${TRADE}/maker-nachzieher`, { aktion: "stopp", ...(id ? { id } : {}) }),
  nachzieherStand: () => apiClient.get<{ auftraege: ServerMakerRun[] }>(`${TRADE}/maker-nachzieher`),
  cancelOrder: (market: Market, symbol: string, orderId: string, exchange: string, about = CANCEL_CHANGES) =>
    write(exchange, about, () =>
      changeListed(exchange, orderId, null, () =>
        apiClient.del(`${TRADE}/order${query({ market, symbol, orderId, exchange })}`),
      ),
    ),
  setLeverage: (request: LeverageRequest) =>
    write(request.exchange, ["terms"], async () => {
      const reply = await unlessRefused(apiClient.post<LeverageReply>(`${TRADE}/leverage`, leverageBody(request)));
      const { leverage, marginMode } = isRecord(reply) ? reply : {};
      if (isRecord(leverage) && typeof marginMode === "string")
        leverages.note(keyAt(request.exchange, request.symbol), { leverage, marginMode });
      return reply;
    }),
};

function leverageBody(request: LeverageRequest) {
  const { symbol, leverage, marginMode, exchange, preserve_leverage, unverified_acknowledged } = request;
  return {
    symbol,
    leverage,
    marginMode: marginMode ?? "isolated",
    leverage_acknowledged: true,
    exchange,
    ...(preserve_leverage ? { preserve_leverage: true } : {}),
    ...(unverified_acknowledged === undefined ? {} : { unverified_acknowledged }),
  };
}

/** Returns the query string with its "?". Leaves out empty values, and returns an empty string if all are empty. */
export function query(values: Record<string, string | undefined>): "" | `?${string}` {
  const parts = Object.entries(values).flatMap(([name, value]) =>
    value ? [`${name}=${encodeURIComponent(value)}`] : [],
  );
  return parts.length > 0 ? `?${parts.join("&")}` : "";
}

function formQuery(filters: [name: string, value: string | undefined][]): string {
  const given = filters.filter((filter): filter is [string, string] => Boolean(filter[1]));
  return given.length > 0 ? `?${new URLSearchParams(given)}` : "";
}
