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

/** Whatever changes something on an exchange account, as it is sent: sent again, it is the same to the letter. */
export type ExchangeCommand =
  | { kind: "order"; request: CryptoOrderRequest & { exchange: string } }
  | PlanCommand
  | { kind: "cancel"; request: { market: "spot" | "futures"; symbol: string; orderId: string; exchange: string } }
  | { kind: "cancelPlan"; request: { symbol: string; orderId: string; exchange: string } }
  | { kind: "leverage"; request: LeverageRequest }
  | PositionPlanCommand;

/** Changes a stop or target that the exchange holds for a position. */
export type PositionPlanCommand = { holdSide: "long" | "short" } & (
  | { kind: "movePlan"; request: TpslModifyRequest }
  | { kind: "deletePlan"; request: TpslCancelRequest }
);

export interface PlanCommand {
  kind: "plan";
  request: CryptoPlanOrderRequest;
  /** The price has to rise to its trigger. Left out of a stop, of which its side tells that. */
  waitsForRise?: boolean;
}

export type OrderCommand = Extract<ExchangeCommand, { kind: "order" }>;
export type CancelCommand = Extract<ExchangeCommand, { kind: "cancel" | "cancelPlan" }>;

export interface ExchangeOutcome extends CommandOutcome {
  /** Of a failure: its text is "cryptoTrade.err.<key>", unless the outcome is unclear. */
  errorKey?: string;
  /** What else the exchange said of its refusal. */
  reason?: string;
  /** The exchange's answer to a command that was carried out. */
  reply?: Record<string, unknown>;
  /** Of a cancel: the order is gone, and nobody said that it was this that ended it. */
  mayBeFilled?: boolean;
  /** Taken by the exchange, which couldn't say yet how much of it the market took. */
  isUnseen?: boolean;
  /** Of a refusal: there is nothing left to look for. */
  isOver?: boolean;
}

/**
 * Sends the command once, and not after `leaveBy` by the steady clock. `key` is made once per action of the user: under the
 * same one it is carried out once.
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
    if (isRecord(reply)) return { result: "done", message: reply.replay === true ? replayText(command) : "", reply };
    // Taken, and what was said of it can't be read.
    return isPlacing ? unclearOutcome(command) : { result: "done", message: "" };
  } catch (error) {
    const result = resultOf(error);
    if (result === "unclear") return unclearOutcome(command);
    const errorKey = tradeErrorKeyOf(error);
    const { data } = error as ApiError;
    const reason = typeof data?.reason === "string" ? { reason: data.reason } : {};
    const planFault = isPositionPlan(command) && PLAN_FAULTS.get(String(data?.error));
    if (planFault) return { result, message: t(planFault), errorKey, isOver: true };
    const message = t(refusalText(command, errorKey, reason.reason));
    return { result, message, errorKey, ...reason };
  }
}

/** The server has taken the order before. What waits for its price isn't carried out by that. */
const replayText = ({ kind, request }: ExchangeCommand): string =>
  kind === "order" && request.orderType === "market" ? t("cryptoTrade.orderReplay") : "";

/** What an exchange refuses without a word has its likely reason, which is another one for each kind of command. */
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

/** Why what waits for its price can't be sent as it was meant any more; null while it can. */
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

/** Of a stop or target that the exchange has carried out itself. */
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

/** Where one command at a time may be on its way. A close stands at its position, an order at its pair. */
export function placeOfCommand({ kind, request }: ExchangeCommand): CommandPlace {
  const { symbol, exchange } = request;
  const account = accountOf(exchange);
  if ("orderId" in request) return { account, ticket: request.orderId };
  const isClose = kind !== "leverage" && "action" in request && request.action === "close";
  return isClose ? { account, symbol, side: request.side } : { account, symbol };
}

/** Where the next command asks first while this one may still run. A position that closes late turns a new order's sum around. */
export function placesInTheWay(command: ExchangeCommand): CommandPlace[] {
  const place = placeOfCommand(command);
  const { symbol, exchange } = command.request;
  return place.side === undefined ? [place] : [place, { account: accountOf(exchange), symbol }];
}

/** What is under way at that place meanwhile. */
export function actionOf({ kind, request }: ExchangeCommand): CommandAction {
  if (kind !== "order" && kind !== "plan") return "modify";
  if (!("action" in request && request.action === "close")) return "order";
  // It protects the position, and closes nothing yet.
  return kind === "plan" ? "modify" : "close";
}

/** Such as "Long 0.5 BTCUSDT · Bitget", with what is done to it when that is no new order. */
export function nameOfCommand({ kind, request }: ExchangeCommand): string {
  const { symbol, exchange } = request;
  const where = `${symbol} · ${nameOfAccount(accountOf(exchange), exchange)}`;
  if (kind === "cancel" || kind === "cancelPlan") return `${t("maker.abbrechenOpt")} · ${where}`;
  if (kind === "movePlan") return `${kindOfPlan(request).toUpperCase()} ${request.triggerPrice} ${where}`;
  if (kind === "deletePlan") return `${kindOfPlan(request).toUpperCase()} ${where}`;
  if (kind === "leverage") return `${t("cryptoTrade.leverage")} ${request.leverage}× · ${where}`;
  const size = "quoteSize" in request && request.quoteSize ? `${request.quoteSize} USDT` : request.size;
  const what = `${t(SIDES[request.side])} ${size} ${where}`;
  const isClose = "action" in request && request.action === "close";
  return isClose ? `${t("positions.close")} · ${what}` : what;
}

const SIDES = { buy: "trade.buy", sell: "trade.sell", long: "trade.sltp.long", short: "trade.sltp.short" } as const;
