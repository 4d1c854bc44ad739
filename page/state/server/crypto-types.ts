/** The requests and answers of crypto trading. Requests contain sizes and prices as decimal strings. */

export interface CryptoSymbolRule {
  pricePrecision: number;
  quantityPrecision: number;
  /** The smallest order size, in coins. */
  minTradeAmount: number;
  /** The smallest order value, in USDT. */
  minTradeUsdt: number;
  maxLeverage?: number;
  minLeverage?: number;
  /** Only for futures: every order size must be a multiple of this step. */
  sizeStep?: number | string | null;
  baseCoin?: string;
  online?: boolean;
  takerFeeRate?: number;
  makerFeeRate?: number;
}

export interface FuturesAccountMeta {
  marginMode: string;
  leverage: { long?: number; short?: number; cross?: number };
  availableUsdt?: number;
  maxOpenUsdt?: number;
  usdtEquity?: number;
  unrealizedPL?: number;
}

export interface CryptoMeta {
  market: "spot" | "futures";
  symbol: string;
  exchange: string;
  rule: CryptoSymbolRule;
  futures?: FuturesAccountMeta | null;
}

interface OrderRequestBase {
  symbol: string;
  orderType: "market" | "limit";
  price?: string;
  exchange?: string;
  /** True if the user has accepted that only the community has tested this exchange. */
  unverified_acknowledged?: boolean;
  /** "post_only" makes the exchange cancel the limit order if it would be filled immediately. */
  force?: string;
  clientOid?: string;
}

export interface CryptoSpotOrderRequest extends OrderRequestBase {
  market: "spot";
  side: "buy" | "sell";
  /** The amount to spend, in USDT. Market buys set this field instead of `size`. */
  quoteSize?: string;
  size?: string;
}

export interface CryptoFuturesOrderRequest extends OrderRequestBase {
  market: "futures";
  side: "long" | "short";
  action: "open" | "close";
  size: string;
  leverage_acknowledged: true;
}

export type CryptoOrderRequest = CryptoSpotOrderRequest | CryptoFuturesOrderRequest;

export interface CryptoOrderReply {
  orderId: string;
  clientOid: string;
  /** True if the server only repeats its answer to an earlier request with the same `X-Idempotency-Key`. */
  replay: boolean;
}

export interface CryptoOpenOrder {
  orderId: string;
  /** The client order id. `cryptoTradeApi.orderInfo` finds an order by this id, even if the order is no longer open. */
  clientOid?: string;
  symbol: string;
  market: "spot" | "futures";
  orderType: string;
  side: string;
  tradeSide?: string;
  reduceOnly?: boolean;
  price: number | string | null;
  size: number | string;
  filledSize?: number | string;
  /** "live" or "new" while nothing is filled, otherwise for example "partially_filled". */
  status?: string;
}

export interface CryptoPlanOrder {
  orderId: string;
  symbol: string;
  side: string;
  tradeSide?: string;
  reduceOnly?: boolean;
  triggerPrice: number | string;
  executePrice?: number | string;
  orderType: string;
  size: number | string;
}

export interface CryptoPlanOrderRequest {
  symbol: string;
  side: "long" | "short";
  action: "open" | "close";
  orderType: "market" | "limit";
  size: string;
  triggerPrice: string;
  executePrice?: string;
  leverage_acknowledged: boolean;
  exchange: string;
  unverified_acknowledged?: boolean;
}

export interface CryptoPlanReply {
  orderId?: string;
  replay?: boolean;
}

export interface CryptoOrderInfo {
  /** False if the exchange doesn't know the client order id. */
  found: boolean;
  orderId?: string;
  /** "live", "partially_filled", "filled", "canceled" or "cancelled", in upper or lower case. */
  status?: string;
  gefuellteMenge?: number | string;
  stornoGrund?: string;
}

export interface CryptoPosition {
  symbol: string;
  holdSide: "long" | "short";
  size: number;
  available: number;
  openPriceAvg: number;
  markPrice: number;
  leverage: number;
  marginMode: string;
  marginSize?: number;
  unrealizedPL?: number;
  achievedProfits?: number;
  totalFee?: number;
  deductedFee?: number;
  /** 0 or undefined if the position has no liquidation price. */
  liquidationPrice?: number;
  breakEvenPrice?: number;
  stopLoss?: number;
  takeProfit?: number;
  /** When the position was opened, in the exchange's own format. Compare this value only for equality. */
  cTime?: number | string;
}

export interface CryptoPositionsReply {
  ok: boolean;
  /** Undefined if the futures positions couldn't be read. */
  futures?: {
    positions: CryptoPosition[];
    /** Set if the account has more open positions that couldn't be read. */
    isIncomplete?: true;
  };
  spot?: { assets: { coin: string; available: number; valueUsdt: number }[] };
  konto?: {
    guthabenUsdt?: number;
    equityUsdt?: number;
    unrealizedPL?: number;
    maxOpenUsdt?: number;
    marginMode?: string;
  };
  /** "keine_berechtigung" if the API key has no permission for spot trading. */
  spotStatus?: string;
  nurLesen?: boolean;
}

export interface SpotFill {
  side: "buy" | "sell";
  price: number;
  baseAmount: number;
  quoteCost?: number;
  feeCost?: number;
  /** The currency of `feeCost`: "base", "quote" or a currency code. */
  feeCurrency?: string;
}

export interface CryptoHoldingsAnswer {
  fills: SpotFill[];
  fillsSupported: boolean;
}

/** A fill that opened the position or added to it. */
export interface Einstieg {
  id: string;
  zeitMs: number;
  preis: number;
  menge: number;
  gebuehr: number | null;
  /** Set if a part of this fill has been closed again. `menge` is the part that still belongs to the position. */
  angeschnitten?: true;
}

export interface EntriesOfSide {
  seite: "long" | "short";
  /** The fills that make up the position, oldest first. */
  einstiege: Einstieg[];
  /** The total size of the position, in coins. */
  positionsGroesse: number;
  /** The part of the position's size for which the loaded history contains no fill. */
  unerklaert: number;
  /** False if the exchange returned only a part of the history. */
  historieVollstaendig: boolean;
}

export interface CryptoEntriesAnswer {
  seiten: EntriesOfSide[];
}

/** A take-profit or stop-loss that the exchange stores for a position. */
export interface PositionTpslPlan {
  orderId: string;
  symbol: string;
  /** "profit_plan" and "pos_profit" are take-profits. All other types are stop-losses. */
  planType: string;
  triggerPrice: number;
  /** The kind of price that triggers the plan, such as "index_price" or "mark_price". */
  triggerType?: string;
  /** 0 or undefined if the plan closes the whole position. */
  size?: number;
  holdSide: "long" | "short";
  /** True if the exchange named the position's side. Otherwise, `holdSide` is a guess. */
  holdSideConfirmed?: boolean;
}

export interface TpslPlaceRequest {
  symbol: string;
  planType: "profit_plan" | "loss_plan";
  triggerPrice: string;
  holdSide: "long" | "short";
  size: string;
  exchange: string;
}

export interface TpslModifyRequest {
  orderId: string;
  symbol: string;
  triggerPrice: string;
  planType: string;
  size?: string;
  exchange: string;
}

export type TpslCancelRequest = Pick<TpslModifyRequest, "orderId" | "symbol" | "planType" | "exchange">;

export interface LeverageRequest {
  symbol: string;
  leverage: number;
  marginMode?: string;
  exchange: string;
  preserve_leverage?: boolean;
  unverified_acknowledged?: boolean;
}

export interface LeverageReply {
  leverage?: FuturesAccountMeta["leverage"];
  marginMode?: string;
}

/**
 * Starts a maker run on the server: a limit order that follows the price. Besides the exchange, the request contains
 * the settings of the run.
 */
export interface MakerRunRequest {
  exchange: string;
  [field: string]: unknown;
}

export interface ServerMakerRun {
  id: string;
  laeuft: boolean;
  kennung: string;
  boerse?: string;
  status?: unknown;
}
