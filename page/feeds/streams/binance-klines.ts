import { isRecord } from "../../../src/page-api/is-record";
import { BINANCE_KLINE_SYMBOLS, entryIn, venueIdOf } from "../catalogue";
import { BINANCE_STREAM_BASE } from "../endpoints";
import { SocketStream } from "../lines/socket-stream";
import { numberOf } from "../numbers";
import { BINANCE_REST_INTERVALS } from "../rest/candles";

/** The current state of the newest candle. */
export interface KlineUpdate {
  symbol: string;
  /** The candle's opening time, in UTC seconds. */
  time: number;
  open: number;
  high: number;
  low: number;
  close: number;
  volume: number;
  closed: boolean;
}

/**
 * Streams the newest candle of a symbol. Calls the `onClose` callback if Binance can't be reached. The terminal
 * doesn't use this stream at present.
 */
export class BinanceKlineStream extends SocketStream<KlineUpdate> {
  constructor(symbol: string, timeframe: string) {
    const id = venueIdOf(BINANCE_KLINE_SYMBOLS, symbol);
    const interval = entryIn(BINANCE_REST_INTERVALS, timeframe) ?? "1m";
    super(symbol, id ? { address: `${BINANCE_STREAM_BASE}/${id}@kline_${interval}` } : null);
  }

  onKline(callback: (kline: KlineUpdate) => void): this {
    this.callback = callback;
    return this;
  }

  protected override handleMessage(message: unknown): void {
    if (!isRecord(message) || !isRecord(message.k)) return;
    const { t, o, h, l, c, v, x } = message.k;
    const time = Math.floor(numberOf(t) / 1000);
    const [open, high, low, close] = [o, h, l, c].map(numberOf) as [number, number, number, number];
    if (![time, open, high, low, close].every(Number.isFinite)) return;
    this.heard();
    const volume = numberOf(v) || 0;
    this.callback?.({ symbol: this.symbol, time, open, high, low, close, volume, closed: x === true });
  }

  /** Does nothing: in a quiet market, silence isn't an error. */
  protected override watchdog(): void {}

  protected override gaveUp(): void {
    this.reportClose();
  }
}
