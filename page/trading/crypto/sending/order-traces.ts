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
import { askOrder } from "../orders/ask-order";
import { parsePlanOrderLines } from "../orders/order-lines";
import type { PairPlace } from "../pair/known";
import { planOrders, plansOf, readFills, readMeta, readOrders, spotFills } from "../pair/pair-facts";
import { allPositions } from "../positions/position-figures";
import { lastCryptoPositions, readCryptoPositions } from "../positions/positions-feed";
import { readPositionPlans } from "../stops/tpsl-plans";
import { type ExchangeCommand, isPositionPlan, type OrderCommand, type PositionPlanCommand } from "./exchange-commands";

/**
 * What was learned later. "placed": the order is in the market. "gone": the order to be cancelled isn't there any more, be
 * it that it was filled.
 */
export type LearnedOfExchange =
  | { what: "ran" }
  | { what: "placed" }
  | { what: "gone" }
  | { what: "didNotRun" }
  | { what: "partly"; filled: number; rest: number };

/** A plan has no name of ours: the new stop is the one that is as it was ordered, and wasn't there before. */
export interface NewStop {
  request: CryptoPlanOrderRequest;
  /** All plans of the pair, the old stop included. */
  before: readonly CryptoPlanOrder[];
  /** The size of the position on its side then; nothing where that wasn't known. */
  held?: number | undefined;
}

/** What there was before the command left, where the exchange may not know the command by our name. */
export interface Before {
  newStop?: NewStop | undefined;
  /** The purchases and sales of a spot order's pair, as `fillsIn` tells them. */
  fills?: string | undefined;
}

/** As it was told last: nobody waits for a list before he buys, sells or protects. */
export function whatWasThere({ kind, request }: ExchangeCommand): Before {
  const { exchange, symbol } = request;
  if (kind === "plan") {
    const before = planOrders.last({ exchange, symbol, market: "futures" });
    return before ? { newStop: newStopOf(request, before) } : {};
  }
  const isSpot = kind === "order" && request.market === "spot";
  return isSpot ? { fills: fillsIn(spotFills.last({ exchange, symbol, market: "spot" })) } : {};
}

export const newStopOf = (request: CryptoPlanOrderRequest, before: readonly CryptoPlanOrder[]): NewStop => ({
  request,
  before,
  held: heldBeside(request, lastCryptoPositions(request.exchange)),
});

/** What an exchange has of a command. "none": the exchange has nothing of it. "untold": it can't say so. */
export type Trace = LearnedOfExchange | "none" | "untold";

export async function traceOf(command: ExchangeCommand, key: string, { newStop, fills }: Before = {}): Promise<Trace> {
  const { kind, request } = command;
  const { symbol, exchange } = request;
  if (kind === "order") {
    const trace = await orderTrace(request, key);
    // Only of futures orders it is certain under which name the exchange has them.
    if (trace !== "none" || request.market === "futures") return trace;
    const now = fillsIn(await soonOrFailed(readFills(exchange, symbol)));
    return isAsBefore(fills !== undefined && now === fills, request, request.price);
  }
  if (kind === "leverage") return leverageTrace(request);
  if (kind === "plan") {
    if (!newStop) return "untold";
    const plans = await plansOf(exchange, symbol);
    if (plans.some((plan) => isNewStop(plan, newStop))) return { what: "placed" };
    // The exchange may have cut its price or size.
    if (plans.some(({ orderId }) => newStop.before.every((old) => old.orderId !== orderId))) return "untold";
    // The price may have reached it meanwhile: a stop makes a position smaller, and an entry makes it larger.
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
  if (!open) return "untold";
  return open.some((order) => String(order.orderId) === orderId) ? "none" : { what: "gone" };
}

async function positionPlanTrace({ kind, request }: PositionPlanCommand): Promise<Trace> {
  const plan = (await readPositionPlans(request.exchange)).find(({ orderId }) => orderId === request.orderId);
  if (!plan) return { what: "gone" };
  const isThere = kind === "movePlan" && plan.triggerPrice === Number(request.triggerPrice);
  return isThere ? { what: "ran" } : "none";
}

async function orderTrace(request: CryptoOrderRequest & { exchange: string }, key: string): Promise<Trace> {
  const { market, symbol, exchange, size } = request;
  const found = await askOrder(exchange, symbol, clientOidOf(market, key)).catch(() => "untold" as const);
  if (found === "untold") return found;
  if (!found) return "none";
  const { status, gefuellt } = found;
  if (status === "filled") return { what: "ran" };
  if (status !== "canceled") return { what: "placed" };
  if (gefuellt === 0) return { what: "didNotRun" };
  // Of an order over a sum of money some cents are always left.
  if (!size) return { what: "ran" };
  return { what: "partly", filled: gefuellt, rest: Math.max(0, withoutDust(Number(size) - gefuellt)) };
}

/** Nothing came of an order when nothing shows that it ran, and none waits at its price that could be it. */
async function isAsBefore(
  isUntouched: boolean,
  { exchange, market, symbol }: PairPlace,
  price: string | undefined,
): Promise<Trace> {
  if (!isUntouched) return "untold";
  const orders = price === undefined ? [] : await readOrders({ exchange, market, symbol });
  return orders?.every((order) => Number(order.price) !== Number(price)) ? "none" : "untold";
}

export const heldBeside = (
  { symbol, side }: Pick<CryptoPlanOrderRequest, "symbol" | "side">,
  account: CryptoPositionsReply | null,
): number | undefined => {
  const positions = allPositions(account);
  return positions && (positions.find((one) => one.symbol === symbol && one.holdSide === side)?.size ?? 0);
};

/** Each purchase and sale counts: what was bought may have been sold again. */
const fillsIn = (answer: CryptoHoldingsAnswer | null): string | undefined =>
  answer?.fillsSupported ? JSON.stringify([answer.fills.length, answer.fills.at(-1)]) : undefined;

async function leverageTrace({ symbol, exchange, leverage, marginMode }: LeverageRequest): Promise<Trace> {
  const { futures } = await readMeta(exchange, symbol, "futures");
  if (!futures) return "untold";
  const { long, short, cross } = futures.leverage;
  const isSet = futures.marginMode === "crossed" ? cross === leverage : long === leverage || short === leverage;
  return isSet && (!marginMode || marginMode === futures.marginMode) ? { what: "ran" } : "none";
}

/** For whoever waits at the button. */
export const LOOK_LIMIT_MS = 2000;

/** Null while the exchange can't say it, or is still filling an order at the market price. */
export async function soonTraced(
  { request }: OrderCommand,
  key: string,
  limitMs?: number,
): Promise<LearnedOfExchange | null> {
  const trace = await soonOrFailed(orderTrace(request, key), limitMs).catch(() => null);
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
