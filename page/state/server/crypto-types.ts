/** The records of crypto trading that cross between page and server. Sizes and prices of orders are decimal texts. */

export interface CryptoSymbolRule {
  pricePrecision: number;
  quantityPrecision: number;
  /** Smallest size in coins. */
  minTradeAmount: number;
  /** Smallest order value in USDT. */
  minTradeUsdt: number;
  maxLeverage?: number;
  minLeverage?: number;
  /** Futures only: sizes are whole multiples of it. */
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
  /** Set when the user accepted a community-tested exchange in this run. */
  unverified_acknowledged?: boolean;
  /** "post_only" for a maker order. */
  force?: string;
  clientOid?: string;
}

export interface CryptoSpotOrderRequest extends OrderRequestBase {
  market: "spot";
  side: "buy" | "sell";
  /** USDT to spend; a market buy has this in place of `size`. */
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
  /** True when the key had already been executed. */
  replay: boolean;
}

export interface CryptoOpenOrder {
  orderId: string;
  /** By which its fills can be asked for, also when it is gone. */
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
  /** False when the exchange does not know the client order id. */
  found: boolean;
  orderId?: string;
  /** "live", "partially_filled", "filled", "canceled" or "cancelled", in any case of letters. */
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
  /** 0 or missing when there is none. */
  liquidationPrice?: number;
  breakEvenPrice?: number;
  stopLoss?: number;
  takeProfit?: number;
  /** Only compared for equality. */
  cTime?: number | string;
}

export interface CryptoPositionsReply {
  ok: boolean;
  /** Missing when nothing of it could be read. */
  futures?: {
    positions: CryptoPosition[];
    /** Others are open, too, and can't be read. */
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
  /** "keine_berechtigung" when the exchange key lacks the spot right. */
  spotStatus?: string;
  nurLesen?: boolean;
}

export interface SpotFill {
  side: "buy" | "sell";
  price: number;
  baseAmount: number;
  quoteCost?: number;
  feeCost?: number;
  /** "base", "quote" or another currency code. */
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
  /** Only a part of it is left. */
  angeschnitten?: true;
}

export interface EntriesOfSide {
  seite: "long" | "short";
  /** Oldest first. */
  einstiege: Einstieg[];
  /** The size of the position that the server saw. */
  positionsGroesse: number;
  /** How much of it no fill of the loaded history explains. */
  unerklaert: number;
  /** False when the exchange cut its list. */
  historieVollstaendig: boolean;
}

export interface CryptoEntriesAnswer {
  seiten: EntriesOfSide[];
}

/** A take-profit or stop-loss that the exchange holds for a position. */
export interface PositionTpslPlan {
  orderId: string;
  symbol: string;
  /** "profit_plan" and "pos_profit" take profit; every other type stops a loss. */
  planType: string;
  triggerPrice: number;
  /** "index_price" for one that looks at the index. */
  triggerType?: string;
  /** 0 or missing for the whole position. */
  size?: number;
  holdSide: "long" | "short";
  /** The exchange names the side; else it is a guess. */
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

/** A maker run that the server carries out; the maker's settings travel as they are. */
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
