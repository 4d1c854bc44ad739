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

/** The first that matches says what went wrong: the status is surer than the server's code. */
const RULES: readonly Rule[] = [
  ["auth", status(401)],
  ["forbidden", status(403)],
  ["rateLimit", status(429)],
  ["exchangeUnreachable", either(502, "exchange_unreachable")],
  // Without this code a 503 is a gateway's, whose server may have carried the order out.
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

/** The text is found under "cryptoTrade.err.<key>". */
export function tradeErrorKey(httpStatus?: number | null, code?: string | null): string {
  return RULES.find(([, matches]) => matches(httpStatus ?? undefined, code ?? ""))?.[0] ?? "unknown";
}

export function tradeErrorKeyOf(error: unknown): string {
  const refusal = refusalOf(error);
  if (refusal) return tradeErrorKey(refusal.status, refusal.code);
  // Something stands before the server.
  return statusOf(error) ? "exchangeUnreachable" : "unknown";
}

const OF_READS = ["auth", "symbolNotTradeable", "notSupported"];

/** Why a pair's rules can't be read. Most other texts speak of an order, and whoever believes that his was refused buys again. */
export function ruleErrorKeyOf(error: unknown): string {
  const key = tradeErrorKeyOf(error);
  return OF_READS.includes(key) ? key : "rulesUnread";
}

/** What the server finds out about an order before it hands it on. */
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
 * What a failed call says of the command itself. Whoever broke down, or gave up waiting for the server (408), doesn't know
 * whether it was carried out: then only the server's own reason is a refusal.
 */
export function resultOf(error: unknown): Extract<CommandResult, "refused" | "unclear" | "unsent"> {
  const status = statusOf(error);
  if (status === undefined) return "unsent";
  const refusal = refusalOf(error);
  const reason = tradeErrorKey(undefined, refusal?.code);
  if (reason === "exchangeUnreachable" || refusal?.code === "execution_in_progress") return "unclear";
  // A refusal may come with a good status, and says so.
  if (status < 300) return refusal ? "refused" : "unclear";
  // Whoever turns it away before the server has let nothing through.
  if (status < 500) return status === 408 ? "unclear" : "refused";
  return reason === "idempotencyUnavailable" || JUDGED.includes(reason) ? "refused" : "unclear";
}
