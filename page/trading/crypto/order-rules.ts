import { isPositive } from "../../state/numbers";
import type {
  CryptoFuturesOrderRequest,
  CryptoPlanOrderRequest,
  CryptoSpotOrderRequest,
  CryptoSymbolRule,
} from "../../state/server/crypto-types";
import { floorToPrecisionAndStep, formatDecimal, withoutDust } from "./decimal-text";

/** Shown as "cryptoTrade.err.<errorKey>". */
export type OrderErrorKey =
  | "symbolNotTradeable"
  | "symbolStatusUnknown"
  | "leverageAck"
  | "amountInvalid"
  | "priceInvalid"
  | "tooSmall"
  | "closeRuleUnavailable";

export type OrderCheck<Body> = { ok: true; body: Body } | { ok: false; errorKey: OrderErrorKey };

/** The same of what is made of a checked order. */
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
  /** USDT to spend: what a market buy has in place of a size. */
  quoteSize?: string | number | undefined;
}

export interface FuturesOrderInput extends OrderInput {
  side: "long" | "short";
  action: "open" | "close";
  leverageAcknowledged: boolean;
}

const refused = (errorKey: OrderErrorKey) => ({ ok: false, errorKey }) as const;

/**
 * Why the exchange takes no order for the pair now; null when it does. Getting out may always be tried. Only what would wait
 * in the market can't while the pair rests: an order that is moved must not be cancelled for it.
 */
export function restFault(rule: CryptoSymbolRule | null, isWayOut: boolean, waits = false): OrderErrorKey | null {
  const isResting = rule?.online === false;
  if (rule?.online || (isWayOut && !(waits && isResting))) return null;
  return isResting ? "symbolNotTradeable" : "symbolStatusUnknown";
}

/**
 * A maker run is made of limit orders: one that is to close a position of a pair that rests would be refused, and the user
 * would have to press again. There the way out is the market price.
 */
export const mayRunToClose = (rule: CryptoSymbolRule | null): boolean => rule !== null && rule.online !== false;

/** A market sell need only reach the smallest size; a limit order must reach the smallest value too. */
export function validateSpotOrder(input: SpotOrderInput): OrderCheck<CryptoSpotOrderRequest> {
  const { symbol, side, orderType, rule } = input;
  const body: CryptoSpotOrderRequest = { market: "spot", symbol, side, orderType };
  const isLimit = orderType === "limit";
  const rests = restFault(rule, side === "sell", isLimit);
  if (rests) return refused(rests);
  if (!isLimit && side === "buy") {
    const quoteSize = formatDecimal(input.quoteSize, 2);
    if (quoteSize === null) return refused("amountInvalid");
    if (Number(quoteSize) < rule.minTradeUsdt) return refused("tooSmall");
    return { ok: true, body: { ...body, quoteSize } };
  }
  const size = formatDecimal(input.size, rule.quantityPrecision);
  if (size === null) return refused("amountInvalid");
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
  if (size === null) return refused("amountInvalid");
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
  /** How far from its trigger a limit order is placed. */
  executeOffset?: number;
}

/** Of an order that waits at the exchange for its price: a size that the exchange refuses would leave no stop at all. */
export function validatePlanOrder(input: PlanOrderInput): OrderCheck<Omit<CryptoPlanOrderRequest, "exchange">> {
  const { symbol, side, action, orderType, rule } = input;
  const rests = restFault(rule, action === "close");
  if (rests) return refused(rests);
  if (!input.leverageAcknowledged) return refused("leverageAck");
  const stepped = floorToPrecisionAndStep(input.size, rule.quantityPrecision, rule.sizeStep);
  const size = formatDecimal(stepped, rule.quantityPrecision);
  if (size === null) return refused("amountInvalid");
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

/** How far a is from b, in percent of b. */
export function distancePercent(a: number, b: number): number | null {
  return isPositive(a) && isPositive(b) ? (Math.abs(b - a) / b) * 100 : null;
}

export function parseLeverage(text: string): number | null {
  const leverage = /^\d{1,3}$/.test(text.trim()) ? Number(text) : 0;
  return leverage >= 1 && leverage <= 100 ? leverage : null;
}
