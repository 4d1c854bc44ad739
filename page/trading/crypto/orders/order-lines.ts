import { isRecord } from "../../../../src/page-api/is-record";
import { numberOf } from "../../../feeds/numbers";
import { isPositive } from "../../../state/numbers";
import type { CryptoOpenOrder, CryptoPlanOrder } from "../../../state/server/crypto-types";
import { withoutDust } from "../decimal-text";

export type HoldSide = "long" | "short";

interface ExchangeLine {
  id: string;
  orderId: string;
  /** "oeffnen" opens or enlarges a position, and "schliessen" closes or reduces one. */
  art: "oeffnen" | "schliessen";
  /** The side of the position that the order opens or closes, not of the order itself. */
  seite: HoldSide;
  menge: number;
}

/** An open limit order on the futures market. */
export interface ChartOrderLine extends ExchangeLine {
  preis: number;
  /** The part of `menge` that is already filled, in coins. */
  gefuellt: number;
}

/** An order that the exchange executes when the price reaches `trigger`. */
export interface ChartPlanLine extends ExchangeLine {
  trigger: number;
  orderType: "market" | "limit";
  executePrice: number | null;
}

/** Returns the amount that isn't filled yet. */
export const openSize = ({ menge, gefuellt }: Pick<ChartOrderLine, "menge" | "gefuellt">): number =>
  Math.max(0, withoutDust(menge - gefuellt));

/** Returns true if the order buys. An order that closes a short position also buys. */
export const isPurchase = ({ art, seite }: Pick<ChartOrderLine, "art" | "seite">): boolean =>
  (art === "oeffnen") === (seite === "long");

export const oppositeSide = (seite: string): HoldSide => (seite === "long" ? "short" : "long");

export function parseFuturesLimitOrderLines(orders: readonly CryptoOpenOrder[], symbol: string): ChartOrderLine[] {
  return orders
    .filter((order) => isRecord(order))
    .flatMap((order) => {
      const preis = numberOf(order.price);
      if (order.market !== "futures" || order.orderType !== "limit" || !isPositive(preis)) return [];
      const filled = numberOf(order.filledSize);
      const line = lineOf("o", order, symbol);
      return line ? [{ ...line, preis, gefuellt: isPositive(filled) ? filled : 0 }] : [];
    });
}

export function parsePlanOrderLines(plans: readonly CryptoPlanOrder[], symbol: string): ChartPlanLine[] {
  return plans
    .filter((plan) => isRecord(plan))
    .flatMap((plan) => {
      const trigger = numberOf(plan.triggerPrice);
      const line = lineOf("p", plan, symbol);
      if (!line || !isPositive(trigger)) return [];
      const orderType = lower(plan.orderType) === "limit" ? "limit" : "market";
      const executePrice = numberOf(plan.executePrice);
      return [{ ...line, trigger, orderType, executePrice: isPositive(executePrice) ? executePrice : null }];
    });
}

const DIRECTIONS: Readonly<Record<string, HoldSide>> = {
  buy: "long",
  long: "long",
  open_long: "long",
  close_short: "long",
  sell: "short",
  short: "short",
  open_short: "short",
  close_long: "short",
};

const directionOf = (side: string): HoldSide | undefined =>
  Object.hasOwn(DIRECTIONS, side) ? DIRECTIONS[side] : undefined;

/** Returns whether a futures order buys or sells. Some exchanges name the side "open_long" instead of "buy". */
export function futuresSide(side: unknown): "buy" | "sell" | undefined {
  const direction = directionOf(lower(side));
  return direction && (direction === "long" ? "buy" : "sell");
}

type Listed = Pick<CryptoOpenOrder, "orderId" | "symbol" | "side" | "tradeSide" | "reduceOnly" | "size">;

function lineOf(prefix: string, order: Listed, symbol: string): ExchangeLine | null {
  const { orderId } = order;
  const side = lower(order.side);
  const direction = directionOf(side);
  const menge = numberOf(order.size);
  if (order.symbol !== symbol || typeof orderId !== "string" || !orderId || !direction || !isPositive(menge))
    return null;
  const closes = order.reduceOnly === true || lower(order.tradeSide) === "close" || side.startsWith("close_");
  return {
    id: `${prefix}:${orderId}`,
    orderId,
    art: closes ? "schliessen" : "oeffnen",
    seite: closes ? oppositeSide(direction) : direction,
    menge,
  };
}

const lower = (text: unknown): string => (typeof text === "string" ? text.toLowerCase() : "");
