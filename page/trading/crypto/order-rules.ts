import { isPositive, MOST_DIGITS } from "../../state/numbers";
import type {
  CryptoFuturesOrderRequest,
  CryptoPlanOrderRequest,
  CryptoSpotOrderRequest,
  CryptoSymbolRule,
} from "../../state/server/crypto-types";
import { floorToPrecisionAndStep, formatDecimal, withoutDust } from "./decimal-text";

/** The key of an error text: "tooSmall" stands for the text `cryptoTrade.err.tooSmall`. */
export type OrderErrorKey =
  | "symbolNotTradeable"
  | "symbolStatusUnknown"
  | "leverageAck"
  | "amountInvalid"
  | "priceInvalid"
  | "tooSmall"
  | "closeRuleUnavailable";

export type OrderCheck<Body> = { ok: true; body: Body } | { ok: false; errorKey: OrderErrorKey };

/** Converts a valid order with `make`, and passes an error on unchanged. */
export const checkedAs = <Order, Command>(
  check: OrderCheck<Order>,
  make: (order: Order) => Command,
): OrderCheck<Command> => (check.ok ? { ok: true, body: make(check.body) } : check);

interface OrderInput {
  symbol: string;
  orderType: "market" | "limit";
  size?: string | number | undefined;
  price?: string | number | undefined;
  rule: CryptoSymbolRule;
}

export interface SpotOrderInput extends OrderInput {
  side: "buy" | "sell";
  /** The USDT to spend. Only a market purchase uses this instead of `size`. */
  quoteSize?: string | number | undefined;
}

export interface FuturesOrderInput extends OrderInput {
  side: "long" | "short";
  action: "open" | "close";
  leverageAcknowledged: boolean;
}

const refused = (errorKey: OrderErrorKey) => ({ ok: false, errorKey }) as const;

/** Says why nothing is left of a size after rounding: it was less than the exchange's smallest step, or no size at all. */
const noSize = (asked: unknown) => refused(formatDecimal(asked, MOST_DIGITS) === null ? "amountInvalid" : "tooSmall");

/**
 * Returns why an order for the pair can't be placed now, or null if it can. Orders that close or sell (`isWayOut`) may
 * always be tried. Exception: limit orders (`waits`) while trading is suspended, because the exchange would reject
 * them. If the user was moving an order, the old order would already be cancelled by then, and no order would be left.
 */
export function restFault(rule: CryptoSymbolRule | null, isWayOut: boolean, waits = false): OrderErrorKey | null {
  const isResting = rule?.online === false;
  if (rule?.online || (isWayOut && !(waits && isResting))) return null;
  return isResting ? "symbolNotTradeable" : "symbolStatusUnknown";
}

/**
 * Returns false while trading in the pair is suspended. The exchange then rejects the limit orders of a maker run, but
 * may still accept a market order that closes a position. Also returns false if the pair's rules aren't known.
 */
export const mayRunToClose = (rule: CryptoSymbolRule | null): boolean => rule !== null && rule.online !== false;

/** Checks and rounds a spot order. A market sale has a minimum size, but no minimum value in USDT. */
export function validateSpotOrder(input: SpotOrderInput): OrderCheck<CryptoSpotOrderRequest> {
  const { symbol, side, orderType, rule } = input;
  const body: CryptoSpotOrderRequest = { market: "spot", symbol, side, orderType };
  const isLimit = orderType === "limit";
  const rests = restFault(rule, side === "sell", isLimit);
  if (rests) return refused(rests);
  if (!isLimit && side === "buy") {
    const quoteSize = formatDecimal(input.quoteSize, 2);
    if (quoteSize === null) return noSize(input.quoteSize);
    if (Number(quoteSize) < rule.minTradeUsdt) return refused("tooSmall");
    return { ok: true, body: { ...body, quoteSize } };
  }
  const size = formatDecimal(input.size, rule.quantityPrecision);
  if (size === null) return noSize(input.size);
  if (Number(size) < rule.minTradeAmount) return refused("tooSmall");
  if (!isLimit) return { ok: true, body: { ...body, size } };
  const price = formatDecimal(input.price, rule.pricePrecision, "round");
  if (price === null) return refused("priceInvalid");
  if (Number(size) * Number(price) < rule.minTradeUsdt) return refused("tooSmall");
  return { ok: true, body: { ...body, size, price } };
}

export function validateFuturesOrder(input: FuturesOrderInput): OrderCheck<CryptoFuturesOrderRequest> {
  const { symbol, side, action, orderType, rule } = input;
  const isLimit = orderType === "limit";
  const rests = restFault(rule, action === "close", isLimit);
  if (rests) return refused(rests);
  if (!input.leverageAcknowledged) return refused("leverageAck");
  const stepped = floorToPrecisionAndStep(input.size, rule.quantityPrecision, rule.sizeStep);
  const size = formatDecimal(stepped, rule.quantityPrecision);
  if (size === null) return noSize(input.size);
  if (Number(size) < rule.minTradeAmount) return refused("tooSmall");
  const body: CryptoFuturesOrderRequest = {
    market: "futures",
    symbol,
    side,
    action,
    orderType,
    size,
    leverage_acknowledged: true,
  };
  if (!isLimit) return { ok: true, body };
  const price = formatDecimal(input.price, rule.pricePrecision, "round");
  return price === null ? refused("priceInvalid") : { ok: true, body: { ...body, price } };
}

export interface PlanOrderInput extends Omit<FuturesOrderInput, "price"> {
  triggerPrice: string | number;
  /** The price of a limit order minus its trigger price. Default: 0. */
  executeOffset?: number;
}

/**
 * Checks and rounds an order that waits at the exchange until the price reaches its trigger. The size must be rounded
 * correctly, because a position whose stop is rejected has no protection.
 */
export function validatePlanOrder(input: PlanOrderInput): OrderCheck<Omit<CryptoPlanOrderRequest, "exchange">> {
  const { symbol, side, action, orderType, rule } = input;
  const rests = restFault(rule, action === "close");
  if (rests) return refused(rests);
  if (!input.leverageAcknowledged) return refused("leverageAck");
  const stepped = floorToPrecisionAndStep(input.size, rule.quantityPrecision, rule.sizeStep);
  const size = formatDecimal(stepped, rule.quantityPrecision);
  if (size === null) return noSize(input.size);
  const triggerPrice = formatDecimal(input.triggerPrice, rule.pricePrecision);
  if (triggerPrice === null) return refused("priceInvalid");
  const executePrice = formatDecimal(
    withoutDust(Number(triggerPrice) + (input.executeOffset ?? 0)),
    rule.pricePrecision,
  );
  if (executePrice === null) return refused("priceInvalid");
  const executed = orderType === "limit" ? { executePrice } : {};
  return {
    ok: true,
    body: { symbol, side, action, orderType, size, triggerPrice, ...executed, leverage_acknowledged: true },
  };
}

export function profitLoss(price: number, entry: number, quantity: number, side: string): number | null {
  if (![price, entry, quantity].every(isPositive)) return null;
  const gain = (price - entry) * quantity;
  return side === "long" ? gain : -gain;
}

/** Returns the distance between `a` and `b` in percent of `b`. Null if one of them isn't above 0. */
export function distancePercent(a: number, b: number): number | null {
  return isPositive(a) && isPositive(b) ? (Math.abs(b - a) / b) * 100 : null;
}

export function parseLeverage(text: string): number | null {
  const leverage = /^\d{1,3}$/.test(text.trim()) ? Number(text) : 0;
  return leverage >= 1 && leverage <= 100 ? leverage : null;
}
