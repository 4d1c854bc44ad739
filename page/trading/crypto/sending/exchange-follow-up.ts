import { keepAsking } from "../../../state/poll";
import { soonOrFailed } from "../../../state/server/api-client";
import { cryptoTradeApi } from "../../../state/server/crypto-routes";
import type { CryptoOrderRequest, LeverageRequest } from "../../../state/server/crypto-types";
import { steadyNow } from "../../../state/steady-clock";
import { isRecord } from "../../../state/storage/create-store";
import { CommandsStore } from "../../commands/running-commands";
import { storedCommands } from "../../commands/stored-commands";
import { askOrder } from "../../maker/futures-orders";
import { clientOidOf } from "../client-oid";
import { withoutDust } from "../decimal-text";
import { type ExchangeCommand, type ExchangeOutcome, runExchangeCommand } from "./exchange-commands";

export interface OpenExchangeCommand {
  command: ExchangeCommand;
  /** From where it was sent. */
  panelId: string;
  /** When it was sent, by the computer's clock. */
  at: number;
}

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
    const { command, at } = open;
    const trace = await traceOf(command, key);
    if (typeof trace === "object") return trace;
    if (isStillWanted(key, command, Math.abs(Date.now() - at))) {
      sentAt = steadyNow();
      const outcome = await runExchangeCommand(command, key);
      if (outcome.result === "done") return { what: isWaiting(command) ? "placed" : "ran" };
      if (saysNothingRan(outcome)) return { what: "didNotRun", why: outcome.message };
    } else if (trace === "none" && steadyNow() - sentAt > SETTLED_MS) return { what: "didNotRun" };
    throw new Error("not known yet");
  };
  return keepAsking(look, (learned) => learned && tell(learned));
}

function isStillWanted(key: string, { kind, request }: ExchangeCommand, age: number): boolean {
  // Another user has signed in since.
  if (!openExchangeCommands.get(key)) return false;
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

async function traceOf({ kind, request }: ExchangeCommand, key: string): Promise<Trace> {
  const { symbol, exchange } = request;
  if (kind === "order") return orderTrace(request, key);
  if (kind === "leverage") return leverageTrace(request);
  // A plan has no name of ours by which it could be found.
  if (kind === "plan") return "untold";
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

const KINDS: readonly unknown[] = [
  "order",
  "plan",
  "cancel",
  "cancelPlan",
  "leverage",
] satisfies ExchangeCommand["kind"][];

function repaired(entry: unknown): OpenExchangeCommand | undefined {
  if (!isRecord(entry) || !isRecord(entry.command) || !isRecord(entry.command.request)) return undefined;
  const { symbol, exchange } = entry.command.request;
  const areTexts = [symbol, exchange, entry.panelId].every((text) => typeof text === "string");
  return areTexts && typeof entry.at === "number" && KINDS.includes(entry.command.kind)
    ? (entry as unknown as OpenExchangeCommand)
    : undefined;
}
