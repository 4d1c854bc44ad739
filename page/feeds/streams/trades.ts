import type { CryptoMarket } from "../../state/accounts/symbols/crypto-catalogue";
import { isPositive } from "../../state/numbers";
import { worldTime } from "../../state/when";
import {
  BITGET_FUTURES_STREAM_SYMBOLS,
  binanceTradeSymbolOf,
  bitgetSymbolOf,
  okxInstId,
  venueIdOf,
} from "../catalogue";
import { BINANCE_STREAM_BASE } from "../endpoints";
import { bitgetWire, channelData, LINE_OVERLAP_MS, okxWire, SocketStream } from "../lines/socket-stream";
import { numberOf } from "../numbers";
import { RecentKeys } from "../recent-keys";
import { contractSizeOf } from "./okx-contracts";

export interface MarketTrade {
  symbol: string;
  /** Empty when the venue gives none. */
  tradeId: string;
  price: number;
  /** Coins. */
  size: number;
  /** The taker's side. */
  side: "buy" | "sell";
  /** ms */
  ts: number;
}

type Fields = Record<string, unknown>;

/** More than are made while two lines are read. */
const REMEMBERED_TRADES = 20_000;

export abstract class TradeStream extends SocketStream<MarketTrade> {
  protected override readonly overlapMs = LINE_OVERLAP_MS;
  private readonly _told = new RecentKeys(REMEMBERED_TRADES);
  private _isHeard = false;

  onTrade(callback: (trade: MarketTrade) => void): this {
    this.callback = callback;
    return this;
  }

  protected override opened(): void {
    this._isHeard = true;
  }

  /** Reported at once, not only as silence: what is traded until the next line opens is missing. */
  protected override closed(): void {
    if (this._isHeard) this.reportClose();
    this._isHeard = false;
  }

  protected emit(price: number, size: number, side: unknown, ts: unknown, tradeId: unknown): void {
    // A push brings many trades, and any of them may end the subscription.
    if (this.closedByUser || (side !== "buy" && side !== "sell") || !isPositive(price)) return;
    const id = String(tradeId ?? "");
    if (this._told.has(id)) return;
    if (id) this._told.add(id);
    const time = numberOf(ts);
    this.callback?.({
      symbol: this.symbol,
      tradeId: id,
      price,
      size,
      side,
      ts: isPositive(time) ? time : worldTime(),
    });
  }
}

abstract class BitgetTradeStream extends TradeStream {
  constructor(symbol: string, instType: string, instId: string | null) {
    super(symbol, instId ? bitgetWire({ instType, channel: "trade", instId }) : null);
  }

  protected override handleMessage(message: unknown): void {
    const push = channelData(message, "trade");
    if (!push) return;
    this.heard();
    // A new subscription begins with trades of the past, which the records tell of.
    if (push.action === "snapshot") return;
    // Bitget sends the newest first.
    for (const entry of push.data.toReversed()) {
      const { price, size, side, ts, tradeId } = (entry ?? {}) as Fields;
      const amount = numberOf(size);
      if (Number.isFinite(amount)) this.emit(numberOf(price), amount, side, ts, tradeId);
    }
  }
}

export class BitgetSpotTradeStream extends BitgetTradeStream {
  constructor(symbol: string) {
    super(symbol, "SPOT", bitgetSymbolOf(symbol));
  }
}

export class BitgetFuturesTradeStream extends BitgetTradeStream {
  constructor(symbol: string) {
    super(symbol, "USDT-FUTURES", venueIdOf(BITGET_FUTURES_STREAM_SYMBOLS, symbol));
  }
}

export class BinanceTradeStream extends TradeStream {
  constructor(symbol: string) {
    const id = binanceTradeSymbolOf(symbol);
    super(symbol, id ? { address: `${BINANCE_STREAM_BASE}/${id}@trade` } : null);
  }

  protected override handleMessage(message: unknown): void {
    const { e: event, p, q, T: time, t: id, m: buyerIsMaker } = (message ?? {}) as Fields;
    const [price, size] = [numberOf(p), numberOf(q)];
    if (event !== "trade" || !isPositive(price) || !isPositive(size)) return;
    this.heard();
    this.emit(price, size, buyerIsMaker === true ? "sell" : "buy", time, id);
  }
}

export class OkxTradeStream extends TradeStream {
  private readonly _instId: string;

  constructor(symbol: string, market: CryptoMarket) {
    const instId = okxInstId(symbol, market);
    super(symbol, instId ? okxWire({ channel: "trades", instId }) : null);
    this._instId = instId ?? "";
  }

  protected override handleMessage(message: unknown): void {
    const push = channelData(message, "trades");
    if (!push) return;
    this.heard();
    const unit = contractSizeOf(this._instId);
    if (unit === null) return;
    for (const entry of push.data) {
      const { px, sz, side, ts, tradeId } = (entry ?? {}) as Fields;
      const size = numberOf(sz) * unit;
      if (isPositive(size)) this.emit(numberOf(px), size, side, ts, tradeId);
    }
  }
}
