import { isRecord } from "../../../../src/page-api/is-record";
import { keepAsking } from "../../../state/poll";
import { soonOrFailed } from "../../../state/server/api-client";
import { cryptoTradeApi } from "../../../state/server/crypto-routes";
import type {
  CryptoOrderRequest,
  CryptoPlanOrder,
  CryptoPlanOrderRequest,
  LeverageRequest,
} from "../../../state/server/crypto-types";
import { steadyNow } from "../../../state/steady-clock";
import { t } from "../../../texts";
import { plainNumber } from "../../../ui/decimal";
import { parsePlanOrderLines } from "../../chart-trading/order-lines";
import { CommandsStore, whileFree } from "../../commands/running-commands";
import { storedCommands } from "../../commands/stored-commands";
import { askOrder } from "../../maker/futures-orders";
import { wait } from "../../maker/run-types";
import { clientOidOf } from "../client-oid";
import { withoutDust } from "../decimal-text";
import {
  actionOf,
  type CancelCommand,
  type ExchangeCommand,
  type ExchangeOutcome,
  nameOfCommand,
  type OrderCommand,
  placeOfCommand,
  runExchangeCommand,
} from "./exchange-commands";

export interface OpenExchangeCommand {
  command: ExchangeCommand;
  /** From where it was sent. */
  panelId: string;
  /** When it was sent, by the computer's clock. */
  at: number;
  /** Nobody wants it alone: it is asked about, and never sent again. */
  isStep?: boolean;
  /** What it takes the place of: that goes as soon as the exchange has this one. */
  replaces?: CancelCommand | undefined;
  /** Of a stop that takes the place of another, and of the cancel of that one. */
  newStop?: NewStop | undefined;
}

/** A plan has no name of ours: the new stop is the one that is as it was ordered, and wasn't there before. */
export interface NewStop {
  request: CryptoPlanOrderRequest;
  /** All plans of the pair, the old stop included. */
  before: readonly CryptoPlanOrder[];
}

// Stands before the store, which reads what was stored as soon as it is made.
const KINDS: readonly unknown[] = [
  "order",
  "plan",
  "cancel",
  "cancelPlan",
  "leverage",
] satisfies ExchangeCommand["kind"][];

/** By the key under which they were sent. */
export const openExchangeCommands = storedCommands<OpenExchangeCommand>("open-exchange-commands", repaired);

/**
 * What was learned later. "placed": the order is in the market. "gone": the order to be cancelled isn't there any more, be
 * it that it was filled.
 */
export type LearnedOfExchange =
  | { what: "ran" }
  | { what: "placed" }
  | { what: "gone" }
  | { what: "didNotRun"; why?: string }
  | { what: "partly"; filled: number; rest: number };

/**
 * So long the user still wants what he pressed for: it is sent again under its key, and carried out once at most. Later
 * the price is another one, and the exchange is only asked. A stop waits for its price anyway, and is missed if it isn't
 * there.
 */
const SEND_AGAIN_MS = 20_000;
const SEND_STOP_AGAIN_MS = 600_000;
/** What the exchange hasn't heard of by then never reached it. */
const SETTLED_MS = 60_000;

/** Asks until it is known what became of the command. Answers how to give up. */
export function followExchangeCommand(key: string, tell: (learned: LearnedOfExchange) => void): () => void {
  let sentAt = steadyNow();
  const look = async (): Promise<LearnedOfExchange | null> => {
    const open = openExchangeCommands.get(key);
    if (!open) return null;
    const { command, at, newStop } = open;
    const trace = await traceOf(command, key);
    if (typeof trace === "object") return trace;
    const maySend = !newStop || command.kind !== "cancelPlan" || (await mayGo(command, newStop));
    if (maySend && isStillWanted(key, command, Math.abs(Date.now() - at))) {
      sentAt = steadyNow();
      const learned = await sendAgain(command, key);
      if (learned) return learned;
    } else if (trace === "none" && steadyNow() - sentAt > SETTLED_MS) return { what: "didNotRun" };
    throw new Error("not known yet");
  };
  return keepAsking(look, (learned) => learned && tell(learned));
}

/** Whether the command takes away a stop that another one has taken the place of: it is wanted until that is done. */
export const isOldStop = ({ command, newStop }: Pick<OpenExchangeCommand, "command" | "newStop">): boolean =>
  command.kind === "cancelPlan" && newStop !== undefined;

/** Without the new stop the old one is the only one, and one that was changed since, on whatever device, is wanted. */
async function mayGo({ request }: CancelCommand, newStop: NewStop): Promise<boolean> {
  const plans = await plansNow(newStop.request);
  const triggerIn = (list: readonly CryptoPlanOrder[]) =>
    Number(list.find(({ orderId }) => String(orderId) === request.orderId)?.triggerPrice);
  return triggerIn(plans) === triggerIn(newStop.before) && plans.some((plan) => isNewStop(plan, newStop));
}

/** All of the pair. Fails where they can't be read: that isn't none. */
export async function plansNow({
  exchange,
  symbol,
}: Pick<CancelCommand["request"], "exchange" | "symbol">): Promise<readonly CryptoPlanOrder[]> {
  const { ok, plans } = await soonOrFailed(cryptoTradeApi.planOrders({ exchange, symbol }));
  if (!ok || !Array.isArray(plans)) throw new Error("the plans can't be read");
  return plans;
}

function isNewStop(plan: CryptoPlanOrder, { request, before }: NewStop): boolean {
  const [line] = parsePlanOrderLines([plan], request.symbol);
  return (
    line?.art === "schliessen" &&
    line.seite === request.side &&
    line.menge === Number(request.size) &&
    line.trigger === Number(request.triggerPrice) &&
    !before.some(({ orderId }) => orderId === line.orderId)
  );
}

/** A stop that has taken a place is moved itself: what waits to go for it goes for the next one. */
export function passOnOldStops(moved: CryptoPlanOrder, next: NewStop): void {
  for (const [key, { newStop }] of Object.entries(openExchangeCommands.store.getState().commands))
    if (newStop?.request.exchange === next.request.exchange && isNewStop(moved, newStop))
      openExchangeCommands.change(key, { newStop: next });
}

/** Holds the command's place: whoever sends another one in its stead at this moment must not get both. */
async function sendAgain(command: ExchangeCommand, key: string): Promise<LearnedOfExchange | null> {
  const place = placeOfCommand(command);
  let learned: LearnedOfExchange | null = null;
  await whileFree(place, { action: actionOf(command), side: place.side }, async () => {
    const outcome = await runExchangeCommand(command, key);
    if (saysNothingRan(outcome)) learned = { what: "didNotRun", why: outcome.message };
    if (outcome.result !== "done") return;
    const trace = command.kind === "order" ? await soonTraced(command, key) : null;
    learned = trace ?? { what: isWaiting(command) ? "placed" : "ran" };
  });
  return learned;
}

const CANCEL_AGAIN_MS = 1000;

/**
 * Cancels until it is known what became of the order, for as long as somebody waits for it. A cancel whose answer was lost
 * may be sent twice on its way, and the second one is refused: only the order itself tells whether it is gone.
 */
export async function runCancel(command: CancelCommand, key: string): Promise<ExchangeOutcome> {
  const begunAt = steadyNow();
  for (;;) {
    const outcome = await runExchangeCommand(command, key);
    if (outcome.result === "done" || outcome.result === "unsent") return outcome;
    const trace = await traceOf(command, key).catch(() => "untold" as const);
    if (typeof trace === "object")
      return { result: "done", message: t("trade.orderGone", { command: nameOfCommand(command) }), mayBeFilled: true };
    if (outcome.result === "refused" || steadyNow() - begunAt > SEND_AGAIN_MS / 2) return outcome;
    await wait(CANCEL_AGAIN_MS);
    if (!openExchangeCommands.get(key)) return outcome;
  }
}

const LOOK_LIMIT_MS = 2000;

/**
 * The market may take a part of an order only, or nothing, and an exchange takes a maker's order and drops it at once when
 * it would have been filled: "closed" must not be said of a position that is still there, nor "placed" of what is gone.
 */
export async function runOrder(command: OrderCommand, key: string): Promise<ExchangeOutcome> {
  const outcome = await runExchangeCommand(command, key);
  const { orderType, force, size } = command.request;
  if (outcome.result !== "done" || (orderType !== "market" && force !== "post_only")) return outcome;
  const trace = await soonTraced(command, key);
  // Of an order over a sum of money some cents are always left.
  if (trace?.what === "partly" && size) return { result: "partly", message: partlyText(trace) };
  if (trace?.what !== "didNotRun") return outcome;
  return { result: "refused", message: t("cryptoTrade.err.exchangeError"), errorKey: "exchangeError" };
}

/** Null when the exchange can't say it right now. */
async function soonTraced({ request }: OrderCommand, key: string): Promise<LearnedOfExchange | null> {
  const trace = await soonOrFailed(orderTrace(request, key), LOOK_LIMIT_MS).catch(() => null);
  return typeof trace === "object" ? trace : null;
}

export function partlyText({ filled, rest }: { filled: number; rest: number }): string {
  return t("maker.stTeilgefuellt", { gefuellt: plainNumber(filled), rest: plainNumber(rest) });
}

function isStillWanted(key: string, { kind, request }: ExchangeCommand, age: number): boolean {
  const open = openExchangeCommands.get(key);
  // Another user has signed in since.
  if (!open || open.isStep) return false;
  if (isOldStop(open)) return true;
  const isStop = kind === "plan" && request.action === "close";
  if (age > (isStop ? SEND_STOP_AGAIN_MS : SEND_AGAIN_MS)) return false;
  // Who was asked and has sent another order meanwhile doesn't want both.
  return kind === "cancel" || kind === "cancelPlan" || CommandsStore.getState().open.has(key);
}

/** What is carried out lies in the market first. */
const isWaiting = ({ kind, request }: ExchangeCommand) =>
  kind === "plan" || (kind === "order" && request.orderType === "limit");

/**
 * Whether the refusal of a repetition tells of the first attempt too. The server looks for the key before it judges an
 * order; what stops a request before that, or comes from the exchange, says nothing.
 */
const saysNothingRan = ({ result, errorKey = "" }: ExchangeOutcome) =>
  result === "refused" && JUDGED.includes(errorKey);

const JUDGED = [
  "leverageAck",
  "insufficientBalance",
  "symbolNotTradeable",
  "notSupported",
  "precision",
  "tooSmall",
  "invalidInput",
];

/** "none": the exchange has nothing of it. "untold": it can't say so. */
type Trace = LearnedOfExchange | "none" | "untold";

async function traceOf(command: ExchangeCommand, key: string): Promise<Trace> {
  const { kind, request } = command;
  const { symbol, exchange } = request;
  if (kind === "order") return orderTrace(request, key);
  if (kind === "leverage") return leverageTrace(request);
  if (kind === "plan") {
    const newStop = openExchangeCommands.get(key)?.newStop;
    const plans = newStop ? await plansNow(newStop.request).catch(() => []) : [];
    return newStop && plans.some((plan) => isNewStop(plan, newStop)) ? { what: "placed" } : "untold";
  }
  const { orderId } = request;
  const open =
    kind === "cancel"
      ? (await soonOrFailed(cryptoTradeApi.orders({ exchange, market: request.market, symbol }))).orders
      : (await soonOrFailed(cryptoTradeApi.planOrders({ exchange, symbol }))).plans;
  if (!Array.isArray(open)) return "untold";
  return open.some((order) => String(order.orderId) === orderId) ? "none" : { what: "gone" };
}

async function orderTrace(request: CryptoOrderRequest & { exchange: string }, key: string): Promise<Trace> {
  const { market, symbol, exchange, size } = request;
  const found = await askOrder(exchange, symbol, clientOidOf(market, key)).catch(() => "untold" as const);
  if (found === "untold") return found;
  // Only of futures orders it is certain under which name the exchange has them.
  if (!found) return market === "futures" ? "none" : "untold";
  const { status, gefuellt } = found;
  if (status === "filled") return { what: "ran" };
  if (status !== "canceled") return { what: "placed" };
  if (gefuellt === 0) return { what: "didNotRun" };
  return { what: "partly", filled: gefuellt, rest: Math.max(0, withoutDust(Number(size ?? gefuellt) - gefuellt)) };
}

async function leverageTrace({ symbol, exchange, leverage, marginMode }: LeverageRequest): Promise<Trace> {
  const { futures } = await soonOrFailed(cryptoTradeApi.meta(symbol, "futures", exchange));
  if (!futures) return "untold";
  const { long, short, cross } = futures.leverage;
  const isSet = futures.marginMode === "crossed" ? cross === leverage : long === leverage || short === leverage;
  return isSet && (!marginMode || marginMode === futures.marginMode) ? { what: "ran" } : "none";
}

function repaired(entry: unknown): OpenExchangeCommand | undefined {
  if (!isRecord(entry) || !isRecord(entry.command) || !isRecord(entry.command.request)) return undefined;
  const { symbol, exchange } = entry.command.request;
  const areTexts = [symbol, exchange, entry.panelId].every((text) => typeof text === "string");
  const { newStop } = entry;
  if (newStop !== undefined && !(isRecord(newStop) && isRecord(newStop.request) && Array.isArray(newStop.before)))
    return undefined;
  return areTexts && typeof entry.at === "number" && KINDS.includes(entry.command.kind)
    ? (entry as unknown as OpenExchangeCommand)
    : undefined;
}
