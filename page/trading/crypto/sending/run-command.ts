import { LIST_LAG_MS } from "../../../state/server/list-lag";
import { wait } from "../../../state/wait";
import { steadyNow } from "../../../state/when";
import { t } from "../../../texts";
import { plainNumber } from "../../../ui/decimal";
import { leavesBy, sendPressed } from "../../commands/press";
import { clientOidOf } from "../client-oid";
import { kindOfPlan } from "../stops/tpsl-plans";
import { JUDGED } from "../trade-errors";
import {
  type CancelCommand,
  type ExchangeCommand,
  type ExchangeOutcome,
  goneText,
  isPositionPlan,
  nameOfCommand,
  type OrderCommand,
  type PositionPlanCommand,
  runExchangeCommand,
  unclearOutcome,
} from "./exchange-commands";
import { LOOK_LIMIT_MS, soonTraced, type Trace, traceOf } from "./order-traces";

/**
 * Sends a command, and checks its outcome if the answer isn't enough. If it isn't clear whether a new order has
 * arrived, the request is repeated until a few seconds after the press. The order is still placed only once, because
 * all requests have the same key. An unclear cancel is repeated for `CANCEL_FOR_MS`, or until `isWanted` returns false.
 * All other commands are sent only once.
 */
export async function runCommand(
  command: ExchangeCommand,
  key: string,
  pressedAt: number,
  isWanted: () => boolean,
): Promise<ExchangeOutcome> {
  if (command.kind === "cancel" || command.kind === "cancelPlan") return runCancel(command, key, isWanted);
  const send = (leaveBy: number) => runExchangeCommand(command, key, leaveBy);
  if (command.kind === "order" || command.kind === "plan") {
    const outcome = await sendPressed(pressedAt, send, learnOfFirst);
    return command.kind === "order" ? judgeOrder(command, key, outcome) : outcome;
  }
  const outcome = await send(leavesBy(pressedAt));
  return isPositionPlan(command) ? judgePlanChange(command, key, outcome) : outcome;
}

/**
 * Call if an order's first request got no clear answer, and was repeated with the same key. Returns the outcome of the
 * order if the answer to the repeated request proves it, otherwise null.
 *
 * The server checks a request only if it has no order with the same key yet. So if the repeated request fails this
 * check (see `JUDGED`), the first request placed no order. Other errors prove nothing. If the order was placed, the
 * text "already executed" is removed, because the user pressed only once.
 */
function learnOfFirst(again: ExchangeOutcome): ExchangeOutcome | null {
  if (again.result === "done") return { ...again, insteadOfDone: "" };
  return again.result === "refused" && JUDGED.includes(again.errorKey ?? "") ? again : null;
}

const CANCEL_AGAIN_MS = 1000;
const CANCEL_FOR_MS = 10_000;

/**
 * Sends a cancel until the order is gone, the cancel is rejected or the time is up. If an answer gets lost, the network
 * may deliver the cancel twice, and the second one is rejected. So after a rejection, only the list of open orders
 * shows whether the order is gone.
 */
async function runCancel(command: CancelCommand, key: string, isWanted: () => boolean): Promise<ExchangeOutcome> {
  const begunAt = steadyNow();
  for (;;) {
    const outcome = await runExchangeCommand(command, key);
    if (outcome.result === "done" || outcome.result === "unsent") return outcome;
    const trace = await traceOfFailed(command, key, outcome);
    if (typeof trace === "object") return { ...doneAs(goneText(command)), mayBeFilled: true };
    if (outcome.result === "refused" || steadyNow() - begunAt > CANCEL_FOR_MS) return outcome;
    await wait(CANCEL_AGAIN_MS);
    if (!isWanted()) return outcome;
  }
}

const LOOK_AGAIN_MS = 500;

/** The errors of an exchange that no longer has the order, stop or target that the command was to change. */
const GONE_ERRORS: readonly unknown[] = ["exchangeError", "unknown"];

/**
 * Returns what the exchange's lists say about a command that hasn't succeeded. If the exchange has rejected the
 * command, an earlier delivery of the same command may have been carried out just before. The lists can show that late,
 * so don't return "none" before they certainly would.
 */
async function traceOfFailed(
  command: ExchangeCommand,
  key: string,
  { result, errorKey }: ExchangeOutcome,
): Promise<Trace> {
  const mayBeGone = result === "refused" && GONE_ERRORS.includes(errorKey);
  const until = steadyNow() + (mayBeGone ? LIST_LAG_MS : 0);
  for (;;) {
    const isLast = steadyNow() >= until;
    const trace = await traceOf(command, key).catch(() => "unknown" as const);
    if (trace !== "none" || isLast) return trace;
    await wait(LOOK_AGAIN_MS);
  }
}

/**
 * Returns the outcome of a command that changes or deletes a stop or target. If an answer gets lost, the network may
 * deliver the command twice, and the second one is rejected. So after an error, only the exchange's list of stops and
 * targets shows whether the command was carried out.
 */
async function judgePlanChange(
  command: PositionPlanCommand,
  key: string,
  outcome: ExchangeOutcome,
): Promise<ExchangeOutcome> {
  if (outcome.result === "unsent" || outcome.isAlreadyTriggered) return outcome;
  const trace = outcome.result === "done" ? RAN : await traceOfFailed(command, key, outcome);
  // If the exchange shows no effect of the command, but hasn't rejected it either, it may still be carried out later.
  if (trace === "unknown" || (trace === "none" && outcome.result === "unclear")) return unclearOutcome(command);
  if (trace === "none") return outcome;
  if (trace.what === "ran") return doneAs(doneText(command));
  return command.kind === "deletePlan" ? doneAs(goneText(command)) : { result: "refused", message: goneText(command) };
}

const doneAs = (insteadOfDone: string): ExchangeOutcome => ({ result: "done", message: "", insteadOfDone });

const RAN = { what: "ran" } as const;

/** Returns the success message. Empty after a deletion, because the user sees the line disappear from the chart. */
function doneText({ kind, request }: PositionPlanCommand): string {
  if (kind === "deletePlan") return "";
  const { triggerPrice: price } = request;
  return t(kindOfPlan(request) === "tp" ? "chart.posModTpOk" : "chart.posModSlOk", { price });
}

/**
 * Checks what became of an order that the exchange accepted. A market order may be filled only partly or not at all,
 * and a limit order may be filled at once. The exchange may also drop a limit order, for example a post-only order that
 * would be filled at once. So an accepted order doesn't prove that a position was closed, or that a limit order is in
 * the order book.
 */
async function judgeOrder(command: OrderCommand, key: string, outcome: ExchangeOutcome): Promise<ExchangeOutcome> {
  if (outcome.result !== "done") return outcome;
  const { request } = command;
  const { orderType, force } = request;
  const mayWait = orderType === "limit" && force !== "post_only";
  const trace = await soonTraced(command, clientOidOf(request.market, key, outcome.reply), LOOK_LIMIT_MS);
  if (trace?.what === "partly") return { result: "partly", message: partlyText(trace) };
  if (!trace) {
    if (mayWait) return outcome;
    const isClose = request.market === "futures" && request.action === "close" && orderType === "market";
    const insteadOfDone = isClose ? t("trade.taken", { command: nameOfCommand(command) }) : "";
    return { ...outcome, insteadOfDone, isFillUnknown: true };
  }
  if (trace.what === "ran" && mayWait)
    return { ...outcome, insteadOfDone: t("trade.ranAtOnce", { command: nameOfCommand(command) }) };
  if (trace.what !== "didNotRun") return outcome;
  return { result: "refused", message: t("cryptoTrade.err.exchangeError"), errorKey: "exchangeError" };
}

/** Returns the message for an order that was filled partly. The rest was cancelled. */
export function partlyText({ filled, rest }: { filled: number; rest: number }): string {
  return t("trade.partlyFilled", { filled: plainNumber(filled), rest: plainNumber(rest) });
}
