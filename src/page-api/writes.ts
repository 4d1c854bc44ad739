/** What the user waits for. An order that arrives later isn't the one any more that he pressed for. */
const SOON_MS = 15_000;
/** What the terminal sends by itself, or what takes the server its time. */
const LONG_MS = 120_000;

interface Write {
  /** So long its answer is waited for, and not a moment longer does the request stay on the line. The server is told so. */
  answerMs: number;
  /** It makes something new, and bears a key: under the same one that is made once, however often the request arrives. */
  isKeyed?: true;
}

/** All that the page asks the server to change. What isn't here, or comes without its key, doesn't compile. */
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

/** What a method may be sent to; what needs a key stands apart. */
export type KeyedPath<M extends Method> = PathIn<KeyedWrite, M>;
export type WritePath<M extends Method> = PathIn<Exclude<keyof Writes, KeyedWrite>, M>;

/** How long the answer to a request is waited for. */
export const answerLimitOf = (method: string, path: string): number =>
  (WRITES as Record<string, Write>)[`${method} ${path.replace(/\/+$/, "")}`]?.answerMs ?? LONG_MS;
