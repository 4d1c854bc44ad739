import type { FuturesPosition, HoldSide } from "./futures-book";
import type { OrderRequest } from "./order-request";
import { positionOrder, readPosition, readPrice, readSize } from "./order-request";
import type { Orders } from "./orders";
import type { Pair, Touch } from "./pairs";
import { TradeRefusal } from "./refusal";

/** An order that is placed when the price reaches its trigger. */
interface PlanOrder {
  orderId: string;
  request: OrderRequest;
  trigger: number;
  /** True if the price must rise to reach the trigger, and false if it must fall. */
  above: boolean;
}

const TPSL_TYPES = ["profit_plan", "loss_plan", "pos_profit", "pos_loss"] as const;
type TpslType = (typeof TPSL_TYPES)[number];

/** A stop or a target of an open position. */
interface TpslPlan {
  orderId: string;
  pair: Pair;
  holdSide: HoldSide;
  planType: TpslType;
  trigger: number;
  /** The size to close. 0 closes the whole position. */
  size: number;
  state: "waiting" | "executed" | "gone";
}

interface PlansParts {
  orders: Orders;
  positionOf(symbol: string, holdSide: HoldSide): FuturesPosition | undefined;
  touchOf(symbol: string): Touch;
  futuresPair(symbol: unknown): Pair;
  changed(): void;
}

type Body = Record<string, unknown>;

export class Plans {
  private planOrders: PlanOrder[] = [];
  private readonly tpsl: TpslPlan[] = [];
  private nextId = 880_100_001;

  constructor(private readonly parts: PlansParts) {}

  placeOrder(body: Body): string {
    const position = readPosition(body);
    const pair = this.parts.futuresPair(body.symbol);
    const isLimit = body.orderType === "limit";
    if (!isLimit && body.orderType !== "market") throw new TradeRefusal("invalid_body");
    if (!isLimit && body.executePrice !== undefined) throw new TradeRefusal("price_not_allowed");
    const trigger = readPrice(body.triggerPrice, pair);
    const price = isLimit ? readPrice(body.executePrice, pair) : undefined;
    const request = { pair, ...positionOrder(position), size: readSize(body.size, pair), price, postOnly: false };
    const orderId = String(this.nextId++);
    this.planOrders.push({ orderId, request, trigger, above: trigger > this.parts.touchOf(pair.symbol).last });
    this.parts.changed();
    return orderId;
  }

  cancelOrder(orderId: string): void {
    const left = this.planOrders.filter((plan) => plan.orderId !== orderId);
    if (left.length === this.planOrders.length) throw new TradeRefusal("exchange_error");
    this.planOrders = left;
    this.parts.changed();
  }

  placeTpsl(body: Body): string {
    const { planType, holdSide } = body;
    const pair = this.parts.futuresPair(body.symbol);
    if (body.leverage_acknowledged !== true) throw new TradeRefusal("leverage_not_acknowledged");
    if (!isTpslType(planType) || (holdSide !== "long" && holdSide !== "short")) throw new TradeRefusal("invalid_body");
    const position = this.parts.positionOf(pair.symbol, holdSide);
    const size = planType.startsWith("pos_") ? 0 : readSize(body.size, pair);
    if (!position || size > position.size)
      throw new TradeRefusal("exchange_error", 400, { message: "No such position" });
    const trigger = readPrice(body.triggerPrice, pair);
    const orderId = String(this.nextId++);
    const plan: TpslPlan = { orderId, pair, holdSide, planType, trigger, size, state: "waiting" };
    this.refuseReached(plan);
    this.tpsl.push(plan);
    this.parts.changed();
    return orderId;
  }

  changeTpsl(body: Body): void {
    if (body.leverage_acknowledged !== true) throw new TradeRefusal("leverage_not_acknowledged");
    const plan = this.waitingTpsl(String(body.orderId));
    const trigger = readPrice(body.triggerPrice, plan.pair);
    const size = body.size === undefined ? plan.size : readSize(body.size, plan.pair);
    this.refuseReached({ ...plan, trigger });
    Object.assign(plan, { trigger, size });
    this.parts.changed();
  }

  cancelTpsl(orderId: string): void {
    this.waitingTpsl(orderId).state = "gone";
    this.parts.changed();
  }

  /** Executes all plans whose trigger was reached. Removes the stops and targets of positions that no longer exist. */
  trigger(): void {
    for (const plan of [...this.planOrders]) {
      const { last } = this.parts.touchOf(plan.request.pair.symbol);
      if (plan.above ? last < plan.trigger : last > plan.trigger) continue;
      this.cancelOrder(plan.orderId);
      this.send(plan.request, plan.orderId);
    }
    for (const plan of this.waiting()) {
      const position = this.parts.positionOf(plan.pair.symbol, plan.holdSide);
      if (!position) plan.state = "gone";
      else if (this.isReached(plan)) {
        plan.state = "executed";
        this.close(plan, Math.min(plan.size || position.size, position.size));
      }
    }
  }

  /**
   * Multiplies the sizes of a position's stops and targets by `factor`, so that they still close the same share of the
   * position after it was enlarged.
   */
  grow(symbol: string, holdSide: HoldSide, factor: number): void {
    for (const plan of this.waiting()) {
      const { pair } = plan;
      if (pair.symbol !== symbol || plan.holdSide !== holdSide) continue;
      const steps = Math.floor((plan.size * factor) / pair.sizeStep + 1e-6);
      plan.size = Number((steps * pair.sizeStep).toFixed(pair.quantityPrecision));
    }
  }

  /** Returns the price of a position's stop or target. If there are several, prefers the one for the whole position. */
  exitOf({ symbol, holdSide }: FuturesPosition, kind: "profit" | "loss"): number | null {
    const exits = this.waiting().filter(
      (plan) => plan.pair.symbol === symbol && plan.holdSide === holdSide && plan.planType.includes(kind),
    );
    return (exits.find(({ size }) => size === 0) ?? exits[0])?.trigger ?? null;
  }

  orderRecords(symbol?: string) {
    return this.planOrders
      .filter(({ request }) => !symbol || request.pair.symbol === symbol)
      .map(({ orderId, trigger, request: { pair, side, position, price, size } }) => ({
        orderId,
        symbol: pair.symbol,
        side,
        tradeSide: position?.action,
        reduceOnly: position?.action === "close",
        triggerPrice: String(trigger),
        ...(price === undefined ? {} : { executePrice: String(price) }),
        orderType: price === undefined ? "market" : "limit",
        size: String(size),
      }));
  }

  tpslRecords(symbol?: string) {
    return this.waiting()
      .filter(({ pair }) => !symbol || pair.symbol === symbol)
      .map(({ orderId, pair, planType, trigger, size, holdSide }) => ({
        orderId,
        symbol: pair.symbol,
        planType,
        triggerPrice: trigger,
        triggerType: "mark_price",
        ...(size > 0 ? { size } : {}),
        holdSide,
        holdSideConfirmed: true,
      }));
  }

  private waiting = () => this.tpsl.filter(({ state }) => state === "waiting");

  private waitingTpsl(orderId: string): TpslPlan {
    const plan = this.tpsl.find((one) => one.orderId === orderId);
    if (plan?.state === "executed") throw new TradeRefusal("plan_executed");
    if (plan?.state !== "waiting") throw new TradeRefusal("exchange_error");
    return plan;
  }

  private refuseReached(plan: TpslPlan): void {
    if (this.isReached(plan))
      throw new TradeRefusal("exchange_error", 400, { message: "The price has passed the trigger already" });
  }

  private isReached({ pair, holdSide, planType, trigger }: TpslPlan): boolean {
    const { last } = this.parts.touchOf(pair.symbol);
    const waitsForRise = (holdSide === "long") === planType.includes("profit");
    return waitsForRise ? last >= trigger : last <= trigger;
  }

  /**
   * Closes a position for a stop or target. If waiting orders reserve the position's size, cancels as many of them as
   * necessary, beginning with the newest.
   */
  private close({ pair, holdSide, orderId }: TpslPlan, size: number): void {
    const { orders } = this.parts;
    for (const order of orders.closing(pair.symbol, holdSide).reverse())
      if (orders.closable(pair.symbol, holdSide) < size) orders.end(order);
    const position = positionOrder({ holdSide, action: "close" });
    this.send({ pair, ...position, size, postOnly: false }, orderId);
  }

  private send(request: OrderRequest, planId: string): void {
    try {
      this.parts.orders.place(request, `plan-${planId}`);
    } catch (error) {
      // Ignore a rejected order, because a real exchange also drops a plan that it can't execute.
      if (!(error instanceof TradeRefusal)) throw error;
    }
  }
}

const isTpslType = (value: unknown): value is TpslType => TPSL_TYPES.includes(value as TpslType);
