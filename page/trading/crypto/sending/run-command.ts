import { wait } from "../../../state/wait";
import { steadyNow } from "../../../state/when";
import { t } from "../../../texts";
import { plainNumber } from "../../../ui/decimal";
import { leavesBy, sendPressed } from "../../commands/press";
import { kindOfPlan } from "../stops/tpsl-plans";
import { JUDGED } from "../trade-errors";
import {
  type CancelCommand,
  type ExchangeCommand,
  type ExchangeOutcome,
  isPositionPlan,
  nameOfCommand,
  type OrderCommand,
  type PositionPlanCommand,
  runExchangeCommand,
  unclearOutcome,
} from "./exchange-commands";
import { LOOK_LIMIT_MS, soonTraced, traceOf } from "./order-traces";

/**
 * Sends what was pressed for and looks what became of it, where the answer alone can't tell. What makes something new is sent
 * again while the press lasts, a cancel for as long as somebody waits for it (`isWanted`), and all else once.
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
 * That an order had been carried out already is no news for who pressed once. Of refusals, some tell that nothing ran: the
 * server looks for the key before it judges an order. What stops a request before that, or comes from the exchange, says
 * nothing.
 */
function learnOfFirst(again: ExchangeOutcome): ExchangeOutcome | null {
  if (again.result === "done") return { ...again, message: "" };
  return again.result === "refused" && JUDGED.includes(again.errorKey ?? "") ? again : null;
}

const CANCEL_AGAIN_MS = 1000;
const CANCEL_FOR_MS = 10_000;

/**
 * Cancels until it is known what became of the order, for as long as somebody waits for it. A cancel whose answer was lost
 * may be sent twice on its way, and the second one is refused: only the order itself tells whether it is gone.
 */
async function runCancel(command: CancelCommand, key: string, isWanted: () => boolean): Promise<ExchangeOutcome> {
  const begunAt = steadyNow();
  for (;;) {
    const outcome = await runExchangeCommand(command, key);
    if (outcome.result === "done" || outcome.result === "unsent") return outcome;
    const trace = await traceOf(command, key).catch(() => "untold" as const);
    if (typeof trace === "object")
      return { result: "done", message: t("trade.orderGone", { command: nameOfCommand(command) }), mayBeFilled: true };
    if (outcome.result === "refused" || steadyNow() - begunAt > CANCEL_FOR_MS) return outcome;
    await wait(CANCEL_AGAIN_MS);
    if (!isWanted()) return outcome;
  }
}

/**
 * The network may send a change twice when the first answer got lost, and the second one is refused: only the plans tell
 * whether anything was done.
 */
async function judgePlanChange(
  command: PositionPlanCommand,
  key: string,
  outcome: ExchangeOutcome,
): Promise<ExchangeOutcome> {
  if (outcome.result === "unsent" || outcome.isOver) return outcome;
  const trace = outcome.result === "done" ? RAN : await traceOf(command, key).catch(() => "untold" as const);
  // What wasn't refused may still come.
  if (trace === "untold" || (trace === "none" && outcome.result === "unclear")) return unclearOutcome(command);
  if (trace === "none") return outcome;
  if (trace.what === "ran") return { result: "done", message: doneText(command) };
  const message = t("trade.orderGone", { command: nameOfCommand(command) });
  return { result: command.kind === "deletePlan" ? "done" : "refused", message };
}

const RAN = { what: "ran" } as const;

/** Of a deleted one the vanished line says enough. */
function doneText({ kind, request }: PositionPlanCommand): string {
  if (kind === "deletePlan") return "";
  const { triggerPrice: price } = request;
  return t(kindOfPlan(request) === "tp" ? "chart.posModTpOk" : "chart.posModSlOk", { price });
}

/**
 * The market may take a part of an order only, or nothing, or at once a limit order that was to wait; and an exchange may
 * take a limit order and drop it, such as a maker's that would have been filled. "Closed" must not be said of a position that
 * is still there, nor "placed" of what is gone.
 */
async function judgeOrder(command: OrderCommand, key: string, outcome: ExchangeOutcome): Promise<ExchangeOutcome> {
  if (outcome.result !== "done") return outcome;
  const { request } = command;
  const { orderType, force } = request;
  const mayWait = orderType === "limit" && force !== "post_only";
  const trace = await soonTraced(command, key, LOOK_LIMIT_MS);
  if (trace?.what === "partly") return { result: "partly", message: partlyText(trace) };
  if (!trace) {
    if (mayWait) return outcome;
    const isClose = request.market === "futures" && request.action === "close" && orderType === "market";
    const message = isClose ? t("trade.taken", { command: nameOfCommand(command) }) : "";
    return { ...outcome, message, isUnseen: true };
  }
  if (trace.what === "ran" && mayWait)
    return { ...outcome, message: t("trade.ranAtOnce", { command: nameOfCommand(command) }) };
  if (trace.what !== "didNotRun") return outcome;
  return { result: "refused", message: t("cryptoTrade.err.exchangeError"), errorKey: "exchangeError" };
}

/** What the market didn't take of it has ended. */
export function partlyText({ filled, rest }: { filled: number; rest: number }): string {
  return t("trade.partlyFilled", { filled: plainNumber(filled), rest: plainNumber(rest) });
}
