import { isRecord } from "../../../../src/page-api/is-record";
import { nameOfAccount } from "../../../state/accounts/account-name";
import type { ApiError } from "../../../state/server/api-client";
import { cryptoTradeApi } from "../../../state/server/crypto-routes";
import type {
  CryptoOrderRequest,
  CryptoPlanOrderRequest,
  LeverageRequest,
  TpslCancelRequest,
  TpslModifyRequest,
} from "../../../state/server/crypto-types";
import { positionTpslApi } from "../../../state/server/tpsl-routes";
import { steadyNow } from "../../../state/when";
import { t } from "../../../texts";
import type { CommandOutcome } from "../../commands/outcome";
import type { CommandAction, CommandPlace } from "../../commands/running-commands";
import { kindOfPlan, liesAbove } from "../stops/tpsl-plans";
import { triggerFault } from "../stops/trigger-look";
import { resultOf, tradeErrorKeyOf } from "../trade-errors";

/** A command that changes an exchange account. When a command is sent again, its request is exactly the same. */
export type ExchangeCommand =
  | { kind: "order"; request: CryptoOrderRequest & { exchange: string } }
  | PlanCommand
  | { kind: "cancel"; request: { market: "spot" | "futures"; symbol: string; orderId: string; exchange: string } }
  | { kind: "cancelPlan"; request: { symbol: string; orderId: string; exchange: string } }
  | { kind: "leverage"; request: LeverageRequest }
  | PositionPlanCommand;

/** Moves or deletes a stop or target that the exchange stores for a position. */
export type PositionPlanCommand = { holdSide: "long" | "short" } & (
  | { kind: "movePlan"; request: TpslModifyRequest }
  | { kind: "deletePlan"; request: TpslCancelRequest }
);

export interface PlanCommand {
  kind: "plan";
  request: CryptoPlanOrderRequest;
  /** True if the price must rise to reach the trigger. Default: the direction of a stop (buy above, sell below). */
  waitsForRise?: boolean;
}

export type OrderCommand = Extract<ExchangeCommand, { kind: "order" }>;
export type CancelCommand = Extract<ExchangeCommand, { kind: "cancel" | "cancelPlan" }>;

export interface ExchangeOutcome extends CommandOutcome {
  /**
   * Only after a success: what is known beyond the caller's success message, for example that the order was filled at
   * once. The user reads this text instead of the caller's. In this case, `message` is empty.
   */
  insteadOfDone?: string;
  /** The key of the error if the command was rejected or couldn't be sent (see `tradeErrorKey`). */
  errorKey?: string;
  /** The exchange's own code for the reason of a rejection, for example "hedge_leverage_mismatch". */
  reason?: string;
  /** The server's answer. Only set if the exchange has accepted the command. */
  reply?: Record<string, unknown>;
  /** True after a cancel if the order is gone, but may have been filled instead of cancelled. */
  mayBeFilled?: boolean;
  /** True if the exchange accepted the order, but it isn't known yet how much of the order was filled. */
  isFillUnknown?: boolean;
  /** True if the exchange has already triggered the stop or target, so that it can't be changed any more. */
  isAlreadyTriggered?: boolean;
}

/**
 * Sends the command once, but not after `leaveBy`, a `steadyNow` time. Use a new `key` for each action of the user, and
 * the same `key` to repeat a request: the server carries out only one order with the same key.
 */
export async function runExchangeCommand(
  command: ExchangeCommand,
  key: string,
  leaveBy = Number.POSITIVE_INFINITY,
): Promise<ExchangeOutcome> {
  const fault = await triggerFaultOf(command);
  if (fault) return { result: "unsent", message: fault };
  if (steadyNow() > leaveBy) return { result: "unsent", message: t("trade.tooLate") };
  try {
    const reply: unknown = await send(command, key);
    const isPlacing = command.kind === "order" || command.kind === "plan";
    if (isRecord(reply))
      return { result: "done", message: "", insteadOfDone: reply.replay === true ? replayText(command) : "", reply };
    // The command was accepted, but its answer can't be read. So the state of a new order isn't known.
    return isPlacing ? unclearOutcome(command) : { result: "done", message: "" };
  } catch (error) {
    const result = resultOf(error);
    if (result === "unclear") return unclearOutcome(command);
    const errorKey = tradeErrorKeyOf(error);
    const { data } = error as ApiError;
    const reason = typeof data?.reason === "string" ? { reason: data.reason } : {};
    const planFault = isPositionPlan(command) && PLAN_FAULTS.get(String(data?.error));
    if (planFault) return { result, message: t(planFault), errorKey, isAlreadyTriggered: true };
    const message = t(refusalText(command, errorKey, reason.reason));
    return { result, message, errorKey, ...reason };
  }
}

/**
 * Returns the message for an order that was sent again after the server had already received it. The message says
 * "already executed". So for a limit order, which may still be open, returns an empty string.
 */
const replayText = ({ kind, request }: ExchangeCommand): string =>
  kind === "order" && request.orderType === "market" ? t("cryptoTrade.orderReplay") : "";

/** Returns the key of the error text. If the exchange gave no reason, the text names the most likely reason. */
function refusalText({ kind, request }: ExchangeCommand, errorKey: string, reason: string | undefined): string {
  if (reason === "hedge_leverage_mismatch") return "cryptoTrade.err.hedgeLeverageMismatch";
  if (errorKey === "exchangeError") {
    if (kind === "movePlan") return "chart.tpsl.errMove";
    if (kind === "deletePlan") return "chart.tpsl.errDelete";
    if (kind === "leverage")
      return `cryptoTrade.err.${request.preserve_leverage ? "marginModeRejected" : "leverageRejected"}`;
  }
  return `cryptoTrade.err.${errorKey}`;
}

/**
 * Returns why an order with a trigger can't be sent now, for example because the price has already passed the trigger.
 * Returns null if the order can be sent, and for all other commands.
 */
export async function triggerFaultOf(command: ExchangeCommand): Promise<string | null> {
  if (command.kind !== "plan" && command.kind !== "movePlan") return null;
  const { exchange, symbol, triggerPrice } = command.request;
  const closes =
    command.kind === "plan" && command.request.action === "close" ? { holdSide: command.request.side } : undefined;
  const trigger = Number(triggerPrice);
  const fault = await triggerFault({ exchange, symbol, trigger, waitsForRise: waitsForRise(command), closes });
  return fault?.text ?? null;
}

function waitsForRise(command: Extract<ExchangeCommand, { kind: "plan" | "movePlan" }>): boolean {
  if (command.kind === "movePlan") return liesAbove(kindOfPlan(command.request), command.holdSide);
  const { side, action } = command.request;
  return command.waitsForRise ?? (side === "long") === (action === "open");
}

/** The texts for a stop or target that can't be changed, because the exchange has already triggered it. */
const PLAN_FAULTS: ReadonlyMap<string, string> = new Map([
  ["plan_executed", "chart.tpsl.errExecuted"],
  ["plan_execute_failed", "chart.tpsl.errExecuteFailed"],
]);

export const isPositionPlan = (command: ExchangeCommand): command is PositionPlanCommand =>
  command.kind === "movePlan" || command.kind === "deletePlan";

export function unclearOutcome(command: ExchangeCommand): ExchangeOutcome {
  const { kind, request } = command;
  if (isPositionPlan(command)) return { result: "unclear", message: t("chart.tpsl.errUnclear") };
  if (kind !== "order" && kind !== "plan") return { result: "unclear", message: t("trade.outcomeChecked") };
  const isClose = "action" in request && request.action === "close" && kind === "order";
  return {
    result: "unclear",
    message: t(isClose ? "cryptoTrade.err.closeOutcomeUnclear" : "maker.stEnde.zustand_unbekannt"),
  };
}

function send({ kind, request }: ExchangeCommand, key: string): Promise<unknown> {
  if (kind === "order") return cryptoTradeApi.placeOrder(request, key);
  if (kind === "plan") return cryptoTradeApi.placePlanOrder(request, key);
  if (kind === "leverage") return cryptoTradeApi.setLeverage(request);
  if (kind === "movePlan") return positionTpslApi.modify(request);
  if (kind === "deletePlan") return positionTpslApi.cancel(request);
  const { symbol, orderId, exchange } = request;
  return kind === "cancel"
    ? cryptoTradeApi.cancelOrder(request.market, symbol, orderId, exchange)
    : cryptoTradeApi.cancelPlanOrder(symbol, orderId, exchange);
}

export const accountOf = (exchange: string): string => `crypto-${exchange}`;

/**
 * Returns what the command applies to: the open order, stop or target that it changes or cancels, the position that it
 * closes or protects, or otherwise the pair. This decides which commands can't run at the same time.
 */
export function placeOfCommand({ kind, request }: ExchangeCommand): CommandPlace {
  const { symbol, exchange } = request;
  const account = accountOf(exchange);
  if ("orderId" in request) return { account, ticket: request.orderId };
  const isClose = kind !== "leverage" && "action" in request && request.action === "close";
  return isClose ? { account, symbol, side: request.side } : { account, symbol };
}

/**
 * Returns the places (order, position or pair) for which the user must confirm a new command while this one may still
 * be running. If this command closes a position, the whole pair is included: if the close is carried out late, it could
 * reduce a position that was opened meanwhile.
 */
export function placesInTheWay(command: ExchangeCommand): CommandPlace[] {
  const place = placeOfCommand(command);
  const { symbol, exchange } = command.request;
  return place.side === undefined ? [place] : [place, { account: accountOf(exchange), symbol }];
}

/** Returns the kind of action. It decides whether another command for the same position or pair may run meanwhile. */
export function actionOf({ kind, request }: ExchangeCommand): CommandAction {
  if (kind !== "order" && kind !== "plan") return "modify";
  if (!("action" in request && request.action === "close")) return "order";
  // A stop that closes a position counts as "modify". If it counted as "close", the user couldn't close the position
  // while the stop is being sent.
  return kind === "plan" ? "modify" : "close";
}

/** Returns the name for messages, such as "Long 0.5 BTCUSDT · Bitget" or "Close · Long 0.5 BTCUSDT · Bitget". */
export function nameOfCommand({ kind, request }: ExchangeCommand): string {
  const where = pairAndAccount(request);
  if (kind === "cancel" || kind === "cancelPlan") return `${t("maker.abbrechenOpt")} · ${where}`;
  if (kind === "movePlan") return `${kindOfPlan(request).toUpperCase()} ${request.triggerPrice} ${where}`;
  if (kind === "deletePlan") return `${kindOfPlan(request).toUpperCase()} ${where}`;
  if (kind === "leverage") return `${t("cryptoTrade.leverage")} ${request.leverage}× · ${where}`;
  const size = "quoteSize" in request && request.quoteSize ? `${request.quoteSize} USDT` : request.size;
  const what = `${t(SIDES[request.side])} ${size} ${where}`;
  const isClose = "action" in request && request.action === "close";
  return isClose ? `${t("positions.close")} · ${what}` : what;
}

export const pairAndAccount = ({ symbol, exchange }: ExchangeCommand["request"]): string =>
  `${symbol} · ${nameOfAccount(accountOf(exchange), exchange)}`;

/** Returns the message for a command whose order, stop or target no longer exists at the exchange. */
export const goneText = (command: ExchangeCommand): string => t("trade.orderGone", { command: nameOfCommand(command) });

const SIDES = { buy: "trade.buy", sell: "trade.sell", long: "trade.sltp.long", short: "trade.sltp.short" } as const;
