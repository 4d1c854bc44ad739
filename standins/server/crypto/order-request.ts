import type { HoldSide } from "./futures-book";
import type { MarketKind, Pair } from "./pairs";
import { TradeRefusal } from "./refusal";

/** An order as the exchange receives it. */
export interface OrderRequest {
  pair: Pair;
  side: "buy" | "sell";
  /** Set only for futures. */
  position?: { holdSide: HoldSide; action: "open" | "close" };
  /** Missing for a market buy in spot. Such an order has `quoteSize` instead: the amount of USDT to spend. */
  size?: number;
  quoteSize?: number;
  /** Missing for a market order. */
  price?: number;
  postOnly: boolean;
}

type Body = Record<string, unknown>;

/**
 * Reads an order from a request. Makes the same checks as the server, in the same order, and throws the same errors.
 */
export function readOrder(body: Body, pairOf: (symbol: string, market: MarketKind) => Pair | undefined): OrderRequest {
  const { market, orderType, side } = body;
  if (market !== "spot" && market !== "futures") throw new TradeRefusal("invalid_body");
  if (orderType !== "market" && orderType !== "limit") throw new TradeRefusal("invalid_body");
  const pair = pairOf(String(body.symbol), market);
  if (!pair) throw new TradeRefusal("unknown_symbol");
  const price = orderType === "limit" ? readPrice(body.price, pair) : undefined;
  if (orderType === "market" && body.price !== undefined) throw new TradeRefusal("price_not_allowed");
  const postOnly = body.force === "post_only" && orderType === "limit";

  if (market === "futures") {
    const position = readPosition(body);
    return { pair, ...positionOrder(position), size: readSize(body.size, pair), price, postOnly };
  }
  if (side !== "buy" && side !== "sell") throw new TradeRefusal("invalid_body");
  if (side === "buy" && orderType === "market") {
    if (body.size !== undefined) throw new TradeRefusal("size_not_allowed");
    if (body.quoteSize === undefined) throw new TradeRefusal("quote_size_required");
    const quoteSize = readDecimal(body.quoteSize, 2, "quote_precision");
    if (quoteSize < pair.minTradeUsdt) throw new TradeRefusal("quote_too_small");
    return { pair, side, quoteSize, postOnly };
  }
  if (body.quoteSize !== undefined) throw new TradeRefusal("quote_size_not_allowed");
  const size = readSize(body.size, pair);
  if (price !== undefined && size * price < pair.minTradeUsdt) throw new TradeRefusal("notional_too_small");
  return { pair, side, size, price, postOnly };
}

/** Returns the side of an order: closing a long position sells, and closing a short one buys. */
export function positionOrder(position: { holdSide: HoldSide; action: "open" | "close" }) {
  const buys = (position.holdSide === "long") === (position.action === "open");
  return { side: buys ? "buy" : "sell", position } as const;
}

export function readPosition({ side, action, leverage_acknowledged }: Body) {
  if (leverage_acknowledged !== true) throw new TradeRefusal("leverage_not_acknowledged");
  if (side !== "long" && side !== "short") throw new TradeRefusal("invalid_body");
  if (action !== "open" && action !== "close") throw new TradeRefusal("invalid_body");
  return { holdSide: side, action } as const;
}

export function readSize(value: unknown, pair: Pair): number {
  if (value === undefined) throw new TradeRefusal("size_required");
  const size = readDecimal(value, pair.quantityPrecision, "size_precision");
  const steps = size / pair.sizeStep;
  if (Math.abs(steps - Math.round(steps)) > 1e-6) throw new TradeRefusal("size_step");
  if (size < pair.minTradeAmount) throw new TradeRefusal("size_too_small");
  return size;
}

export function readPrice(value: unknown, pair: Pair): number {
  if (value === undefined) throw new TradeRefusal("price_required");
  return readDecimal(value, pair.pricePrecision, "price_precision");
}

/** Reads a positive decimal number from a string. Rejects JSON numbers and exponents such as "1e-3". */
function readDecimal(value: unknown, precision: number, code: string): number {
  if (typeof value !== "string" || !/^\d+(\.\d+)?$/.test(value)) throw new TradeRefusal("invalid_body");
  const decimals = value.split(".")[1]?.replace(/0+$/, "").length ?? 0;
  if (decimals > precision) throw new TradeRefusal(code);
  const number = Number(value);
  if (!(number > 0)) throw new TradeRefusal("invalid_body");
  return number;
}
