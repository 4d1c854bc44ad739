import { refusalOf } from "../../../src/page-api/refusal";
import { statusOf } from "../../state/server/api-client";
import type { CommandResult } from "../commands/outcome";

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

/**
 * The first matching rule decides. Most rules that check the HTTP status come first, because the status is more
 * reliable than the error code in the answer.
 */
const RULES: readonly Rule[] = [
  ["auth", status(401)],
  ["forbidden", status(403)],
  ["rateLimit", status(429)],
  ["exchangeUnreachable", either(502, "exchange_unreachable")],
  // Check only the error code in the answer, and not the status 503: a 503 without this code comes from a gateway, and
  // the server may have carried out the order.
  ["idempotencyUnavailable", oneOf("idempotencyUnavailable", "idempotency_unavailable")],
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

/** Returns the key of an error text: "auth" stands for the text `cryptoTrade.err.auth`. */
export function tradeErrorKey(httpStatus?: number | null, code?: string | null): string {
  return RULES.find(([, matches]) => matches(httpStatus ?? undefined, code ?? ""))?.[0] ?? "unknown";
}

export function tradeErrorKeyOf(error: unknown): string {
  const refusal = refusalOf(error);
  if (refusal) return tradeErrorKey(refusal.status, refusal.code);
  // The server itself hasn't rejected the request. If there was an answer anyway, it came from a gateway or firewall,
  // or was unreadable. So tell the user that the exchange can't be reached.
  return statusOf(error) ? "exchangeUnreachable" : "unknown";
}

const OF_READS = ["auth", "symbolNotTradeable", "notSupported"];

/**
 * Returns the error key for a failed request for a pair's rules. Most error texts are about orders, and a user who
 * reads that an order was rejected may place it again. So most errors get a neutral text here.
 */
export function ruleErrorKeyOf(error: unknown): string {
  const key = tradeErrorKeyOf(error);
  return OF_READS.includes(key) ? key : "rulesUnread";
}

/** The errors that the server finds before it passes an order on to the exchange. They prove that nothing was done. */
export const JUDGED: readonly string[] = [
  "leverageAck",
  "insufficientBalance",
  "symbolNotTradeable",
  "notSupported",
  "leverageRange",
  "precision",
  "tooSmall",
  "invalidInput",
];

/**
 * Returns what an error says about the command that caused it. After a timeout (408) or a server error (5xx), the
 * outcome is unclear, because the command may still have been carried out. Exception: the error code of some server
 * errors proves that the server rejected the command before passing it on to the exchange.
 */
export function resultOf(error: unknown): Extract<CommandResult, "refused" | "unclear" | "unsent"> {
  const status = statusOf(error);
  if (status === undefined) return "unsent";
  const refusal = refusalOf(error);
  const reason = tradeErrorKey(undefined, refusal?.code);
  if (reason === "exchangeUnreachable" || refusal?.code === "execution_in_progress") return "unclear";
  // An error with a status below 400 is either a rejection by the server, or an answer that couldn't be read. After an
  // unreadable answer, the outcome is unclear. For example, if the connection breaks after the server has carried out a
  // command, the browser sends the request again, and a hotel's sign-in page may answer this second request.
  if (status < 400) return refusal ? "refused" : "unclear";
  // A status from 400 to 499 means that the server or a gateway has rejected the request, so nothing was done.
  // Exception: after 408 (timeout), the request may have been carried out.
  if (status < 500) return status === 408 ? "unclear" : "refused";
  return reason === "idempotencyUnavailable" || JUDGED.includes(reason) ? "refused" : "unclear";
}
