import { isRecord } from "../../../src/page-api/is-record";

type Rule = readonly [key: string, matches: (status: number | undefined, code: string) => boolean];

const status = (expected: number) => (actual: number | undefined) => actual === expected;
const oneOf =
  (...codes: string[]) =>
  (_status: number | undefined, code: string) =>
    codes.includes(code);
const either =
  (expected: number, ...codes: string[]) =>
  (actual: number | undefined, code: string) =>
    actual === expected || codes.includes(code);
const conflict = (expected: string) => (actual: number | undefined, code: string) =>
  actual === 409 && code === expected;

/** The first that matches says what went wrong: the status is surer than the server's code. */
const RULES: readonly Rule[] = [
  ["auth", status(401)],
  ["forbidden", status(403)],
  ["rateLimit", status(429)],
  ["exchangeUnreachable", either(502, "exchange_unreachable")],
  ["idempotencyUnavailable", either(503, "idempotencyUnavailable", "idempotency_unavailable")],
  ["inProgress", conflict("execution_in_progress")],
  ["keyConflict", conflict("idempotency_key_conflict")],
  ["notConnected", status(409)],
  ["leverageAck", oneOf("leverage_not_acknowledged")],
  ["insufficientBalance", oneOf("insufficient_balance")],
  ["symbolNotTradeable", oneOf("unknown_symbol", "symbol_not_tradeable")],
  ["notSupported", oneOf("trading_not_supported")],
  ["leverageRange", oneOf("leverage_out_of_range")],
  ["precision", oneOf("size_precision", "price_precision", "size_step", "quote_precision")],
  ["tooSmall", oneOf("size_too_small", "quote_too_small", "notional_too_small")],
  [
    "invalidInput",
    oneOf(
      "price_required",
      "price_not_allowed",
      "size_required",
      "size_not_allowed",
      "quote_size_required",
      "quote_size_not_allowed",
      "invalid_body",
      "idempotency_key_required",
    ),
  ],
  ["exchangeError", oneOf("invalid_params", "replay_failed", "exchange_error")],
];

/** The text is found under "cryptoTrade.err.<key>". */
export function tradeErrorKey(httpStatus?: number | null, code?: string | null): string {
  return RULES.find(([, matches]) => matches(httpStatus ?? undefined, code ?? ""))?.[0] ?? "unknown";
}

export function tradeErrorKeyOf(error: unknown): string {
  const { status: httpStatus, data } = isRecord(error) ? error : {};
  const code = isRecord(data) ? data.error : undefined;
  return tradeErrorKey(
    typeof httpStatus === "number" ? httpStatus : undefined,
    typeof code === "string" ? code : undefined,
  );
}
