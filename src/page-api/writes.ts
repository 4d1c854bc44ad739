/**
 * The time limit for requests that the user waits for. An order that arrives later may no longer be what the user
 * wants.
 */
const SOON_MS = 15_000;
/** The time limit for requests that the terminal sends by itself, or that take the server a long time. */
const LONG_MS = 120_000;

interface Write {
  /** The request is cancelled if no answer arrives within this time. The server is told this limit, too. */
  answerMs: number;
  /**
   * True if the request needs an idempotency key. If the request arrives twice with the same key, the server carries it
   * out only once.
   */
  isKeyed?: true;
}

/**
 * All requests that change something on the server. A request that isn't listed, or that lacks a needed idempotency
 * key, doesn't compile.
 */
export const WRITES = {
  "POST /api/crypto/trade/order": { answerMs: SOON_MS, isKeyed: true },
  "DELETE /api/crypto/trade/order": { answerMs: SOON_MS },
  "POST /api/crypto/trade/plan-order": { answerMs: SOON_MS, isKeyed: true },
  "DELETE /api/crypto/trade/plan-order": { answerMs: SOON_MS },
  "POST /api/crypto/trade/position-tpsl": { answerMs: SOON_MS, isKeyed: true },
  "PATCH /api/crypto/trade/position-tpsl": { answerMs: SOON_MS },
  "DELETE /api/crypto/trade/position-tpsl": { answerMs: SOON_MS },
  "POST /api/crypto/trade/leverage": { answerMs: SOON_MS },
  "POST /api/crypto/trade/maker-nachzieher": { answerMs: SOON_MS },
  "POST /api/crypto/tpsl-schalter": { answerMs: SOON_MS },
  "POST /api/bridge/order": { answerMs: SOON_MS, isKeyed: true },
  "POST /api/bridge/close-position": { answerMs: SOON_MS, isKeyed: true },
  "POST /api/bridge/modify": { answerMs: SOON_MS, isKeyed: true },
  "PUT /api/whale/automatik": { answerMs: SOON_MS },
  "POST /api/personal-journal/notiz": { answerMs: SOON_MS },
  "DELETE /api/personal-journal/notiz": { answerMs: SOON_MS },
  "POST /api/personal-journal/screenshot": { answerMs: LONG_MS },
  "POST /api/personal-journal/mt-deals": { answerMs: LONG_MS },
  "POST /api/crypto/connect": { answerMs: LONG_MS },
  "DELETE /api/crypto/connect": { answerMs: LONG_MS },
  "POST /api/bridge/keys/issue": { answerMs: LONG_MS },
  "POST /api/bridge/predictions": { answerMs: LONG_MS },
  "POST /api/market/history": { answerMs: LONG_MS },
  "POST /api/workspaces": { answerMs: LONG_MS },
  "DELETE /api/workspaces": { answerMs: LONG_MS },
  "PUT /api/alerts": { answerMs: LONG_MS },
  "POST /api/terminal-error": { answerMs: LONG_MS },
  "POST /api/ai/coach": { answerMs: 390_000, isKeyed: true },
} as const satisfies Record<`${Method} /api/${string}`, Write>;

type Method = "POST" | "PUT" | "PATCH" | "DELETE";
type Writes = typeof WRITES;
type KeyedWrite = { [W in keyof Writes]: Writes[W] extends { isKeyed: true } ? W : never }[keyof Writes];
type PathIn<W, M extends Method> = W extends `${M} ${infer P}` ? P | `${P}?${string}` : never;

/** The paths for each method: `KeyedPath` for requests that need an idempotency key, `WritePath` for all others. */
export type KeyedPath<M extends Method> = PathIn<KeyedWrite, M>;
export type WritePath<M extends Method> = PathIn<Exclude<keyof Writes, KeyedWrite>, M>;

/** Returns how long to wait for the answer to a request, in ms. */
export const answerLimitOf = (method: string, path: string): number =>
  (WRITES as Record<string, Write>)[`${method} ${path.replace(/\/+$/, "")}`]?.answerMs ?? LONG_MS;
