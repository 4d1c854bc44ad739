import { soonOrFailed } from "../../../state/server/api-client";
import type {
  CryptoHoldingsAnswer,
  CryptoOrderRequest,
  CryptoPlanOrder,
  CryptoPlanOrderRequest,
  CryptoPositionsReply,
  LeverageRequest,
} from "../../../state/server/crypto-types";
import { clientOidOf } from "../client-oid";
import { withoutDust } from "../decimal-text";
import { marginModeOf } from "../liquidation/planned-liquidation";
import { askOrder } from "../orders/ask-order";
import { parsePlanOrderLines } from "../orders/order-lines";
import type { PairPlace } from "../pair/known";
import { planOrders, plansOf, readFills, readMeta, readOrders, spotFills } from "../pair/pair-facts";
import { allPositions } from "../positions/position-figures";
import { lastCryptoPositions, readCryptoPositions } from "../positions/positions-feed";
import { readPositionPlans } from "../stops/tpsl-plans";
import { type ExchangeCommand, isPositionPlan, type OrderCommand, type PositionPlanCommand } from "./exchange-commands";

/**
 * What became of a command whose outcome wasn't known at first:
 * - "ran": the command was carried out.
 * - "placed": the order is waiting at the exchange.
 * - "gone": the order, stop or target that the command was to change no longer exists. It may have been filled.
 * - "didNotRun": nothing was done.
 * - "partly": a part of the order was filled. The rest was cancelled.
 */
export type LearnedOfExchange =
  | { what: "ran" }
  | { what: "placed" }
  | { what: "gone" }
  | { what: "didNotRun" }
  | { what: "partly"; filled: number; rest: number };

/**
 * Describes a new trigger order (a stop, or an entry at a trigger price), so that it can be found in the exchange's
 * list. Such orders have no client order id. So an order in the list counts as the new one if it has the same values
 * and wasn't in the list before.
 */
export interface NewStop {
  request: CryptoPlanOrderRequest;
  /** All trigger orders of the pair before the new one was sent, including an old stop that is to be replaced. */
  before: readonly CryptoPlanOrder[];
  /** The size of the position before the new order was sent. Undefined if the size wasn't known. */
  held?: number | undefined;
}

/**
 * The account's data before the command was sent. If the exchange can't find the command by its id, changes in this
 * data show whether the command was carried out.
 */
export interface Before {
  newStop?: NewStop | undefined;
  /** For a spot order: the fills of its pair, as returned by `fillsIn`. */
  fills?: string | undefined;
  /** For a spot order at an exchange that offers no list of fills: the account's coins, as returned by `coinsIn`. */
  coins?: string | undefined;
}

/**
 * Call before the command is sent. Returns the account's data, so that the effect of the command can be found later.
 * Uses the last received data and requests nothing, because that would delay the command.
 */
export function whatWasThere({ kind, request }: ExchangeCommand): Before {
  const { exchange, symbol } = request;
  if (kind === "plan") {
    const before = planOrders.last({ exchange, symbol, market: "futures" });
    return before ? { newStop: newStopOf(request, before) } : {};
  }
  if (kind !== "order" || request.market === "futures") return {};
  const fills = fillsIn(spotFills.last({ exchange, symbol, market: "spot" }));
  return fills === undefined ? { coins: coinsIn(lastCryptoPositions(exchange)) } : { fills };
}

export const newStopOf = (request: CryptoPlanOrderRequest, before: readonly CryptoPlanOrder[]): NewStop => ({
  request,
  before,
  held: heldBeside(request, lastCryptoPositions(request.exchange)),
});

/**
 * What the exchange's data says about a command. "none": the command has had no effect so far. "unknown": the data
 * can't tell whether the command had an effect.
 */
export type Trace = LearnedOfExchange | "none" | "unknown";

export async function traceOf(command: ExchangeCommand, key: string, before: Before = {}): Promise<Trace> {
  const { kind, request } = command;
  const { symbol, exchange } = request;
  if (kind === "order") {
    const trace = await orderTrace(request, clientOidOf(request.market, key));
    // Only futures orders are sure to be found by their client order id. For a spot order, also check the account.
    if (trace !== "none" || request.market === "futures") return trace;
    return isAsBefore(await hasNoNewFill(exchange, symbol, before), request, request.price);
  }
  if (kind === "leverage") return leverageTrace(request);
  if (kind === "plan") {
    const { newStop } = before;
    if (!newStop) return "unknown";
    const plans = await plansOf(exchange, symbol);
    if (plans.some((plan) => isNewStop(plan, newStop))) return { what: "placed" };
    // Any other new trigger order may also be the wanted one, because the exchange may have rounded its price or size.
    if (plans.some(({ orderId }) => newStop.before.every((old) => old.orderId !== orderId))) return "unknown";
    // The new order is also missing in the list if it was already triggered. Then the position's size has changed: a
    // stop has reduced it, and an order that opens a position has enlarged it.
    const held = Number(newStop.held);
    const now = Number(heldBeside(request, await readCryptoPositions(exchange)));
    const isUntouched = request.action === "close" ? now >= held : now <= held;
    return isAsBefore(isUntouched, { ...request, market: "futures" }, request.executePrice);
  }
  if (isPositionPlan(command)) return positionPlanTrace(command);
  const { orderId } = request;
  const open =
    kind === "cancel"
      ? await readOrders({ exchange, market: request.market, symbol })
      : await plansOf(exchange, symbol);
  if (!open) return "unknown";
  return open.some((order) => String(order.orderId) === orderId) ? "none" : { what: "gone" };
}

async function positionPlanTrace({ kind, request }: PositionPlanCommand): Promise<Trace> {
  const plan = (await readPositionPlans(request.exchange)).find(({ orderId }) => orderId === request.orderId);
  if (!plan) return { what: "gone" };
  const isThere = kind === "movePlan" && plan.triggerPrice === Number(request.triggerPrice);
  return isThere ? { what: "ran" } : "none";
}

async function orderTrace(request: CryptoOrderRequest & { exchange: string }, clientOid: string): Promise<Trace> {
  const { symbol, exchange, size } = request;
  const found = await askOrder(exchange, symbol, clientOid).catch(() => "unknown" as const);
  if (found === "unknown") return found;
  if (!found) return "none";
  const { status, gefuellt } = found;
  if (status === "filled") return { what: "ran" };
  if (status !== "canceled") return { what: "placed" };
  if (gefuellt === 0) return { what: "didNotRun" };
  // If the order was for an amount of USDT, a few cents always remain unspent, so the order counts as filled.
  if (!size) return { what: "ran" };
  return { what: "partly", filled: gefuellt, rest: Math.max(0, withoutDust(Number(size) - gefuellt)) };
}

/** Returns "none" if there is no sign of the order: no effect on the account, and no open order at its price. */
async function isAsBefore(
  isUntouched: boolean,
  { exchange, market, symbol }: PairPlace,
  price: string | undefined,
): Promise<Trace> {
  if (!isUntouched) return "unknown";
  const orders = price === undefined ? [] : await readOrders({ exchange, market, symbol });
  return orders?.every((order) => Number(order.price) !== Number(price)) ? "none" : "unknown";
}

export const heldBeside = (
  { symbol, side }: Pick<CryptoPlanOrderRequest, "symbol" | "side">,
  account: CryptoPositionsReply | null,
): number | undefined => {
  const positions = allPositions(account);
  return positions && (positions.find((one) => one.symbol === symbol && one.holdSide === side)?.size ?? 0);
};

/**
 * Returns a string that changes with each fill. The number of coins in the account isn't enough to notice a fill,
 * because it can be the same again after a purchase and a sale.
 */
const fillsIn = (answer: CryptoHoldingsAnswer | null): string | undefined =>
  answer?.fillsSupported ? JSON.stringify([answer.fills.length, answer.fills.at(-1)]) : undefined;

/**
 * Returns the available amount of each coin as a string. An order that was filled, or that still reserves coins,
 * changes this string. Undefined if the coins aren't known.
 */
function coinsIn(account: CryptoPositionsReply | null): string | undefined {
  const assets = account?.spot?.assets ?? [];
  const areKnown = assets.length > 0 && assets.every(({ available }) => Number.isFinite(available));
  return areKnown ? JSON.stringify(assets.map(({ coin, available }) => [coin, available]).sort()) : undefined;
}

/**
 * Returns true if no spot order of the pair has been filled since `before`. The account's list of fills shows this, or
 * its coins if the exchange offers no such list.
 */
async function hasNoNewFill(exchange: string, symbol: string, { fills, coins }: Before): Promise<boolean> {
  if (fills !== undefined) return fillsIn(await soonOrFailed(readFills(exchange, symbol))) === fills;
  return coins !== undefined && coinsIn(await readCryptoPositions(exchange)) === coins;
}

async function leverageTrace({ symbol, exchange, leverage, marginMode }: LeverageRequest): Promise<Trace> {
  const { futures } = await readMeta(exchange, symbol, "futures");
  const mode = marginModeOf(futures?.marginMode);
  if (!futures || mode === null) return "unknown";
  const { long, short, cross } = futures.leverage;
  const isSet = mode === "crossed" ? cross === leverage : long === leverage || short === leverage;
  return isSet && (!marginMode || marginMode === mode) ? { what: "ran" } : "none";
}

/** The user waits at most this long while the terminal finds out how much of an accepted order was filled. */
export const LOOK_LIMIT_MS = 2000;

/** Returns what became of an order. Null if that isn't known yet, or if a market order is still being filled. */
export async function soonTraced(
  { request }: OrderCommand,
  clientOid: string,
  limitMs?: number,
): Promise<LearnedOfExchange | null> {
  const trace = await soonOrFailed(orderTrace(request, clientOid), limitMs).catch(() => null);
  if (typeof trace !== "object") return null;
  return trace?.what === "placed" && request.orderType === "market" ? null : trace;
}

export function isNewStop(plan: CryptoPlanOrder, { request, before }: NewStop): boolean {
  const [line] = parsePlanOrderLines([plan], request.symbol);
  return (
    line?.art === (request.action === "close" ? "schliessen" : "oeffnen") &&
    line.seite === request.side &&
    line.menge === Number(request.size) &&
    line.trigger === Number(request.triggerPrice) &&
    !before.some(({ orderId }) => orderId === line.orderId)
  );
}
