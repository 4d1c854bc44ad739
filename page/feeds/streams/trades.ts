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
  /** Empty if the exchange sends no id. */
  tradeId: string;
  price: number;
  /** The size in coins. */
  size: number;
  /** The side of the order that caused the trade (the taker's). */
  side: "buy" | "sell";
  /** The time in ms. */
  ts: number;
}

type Fields = Record<string, unknown>;

/**
 * How many trade ids to remember. The old and the new connection overlap when a stream reconnects, and the ids prevent
 * that a trade is reported twice.
 */
const REMEMBERED_TRADES = 20_000;

export abstract class TradeStream extends SocketStream<MarketTrade> {
  protected override readonly overlapMs = LINE_OVERLAP_MS;
  private readonly _reported = new RecentKeys(REMEMBERED_TRADES);
  private _isHeard = false;

  onTrade(callback: (trade: MarketTrade) => void): this {
    this.callback = callback;
    return this;
  }

  protected override opened(): void {
    this._isHeard = true;
  }

  /** Reports a lost connection at once, because trades are missed until the next connection opens. */
  protected override closed(): void {
    if (this._isHeard) this.reportClose();
    this._isHeard = false;
  }

  protected emit(price: number, size: number, side: unknown, ts: unknown, tradeId: unknown): void {
    // Check `closedByUser` for each trade: a push contains many trades, and the callback may end the subscription.
    if (this.closedByUser || (side !== "buy" && side !== "sell") || !isPositive(price)) return;
    const id = String(tradeId ?? "");
    if (this._reported.has(id)) return;
    if (id) this._reported.add(id);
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
    // Bitget starts each subscription with past trades. Skip them, because past trades are requested separately.
    if (push.action === "snapshot") return;
    // Bitget sends the newest trade first, so reverse the order.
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
