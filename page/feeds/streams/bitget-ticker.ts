import { isRecord } from "../../../src/page-api/is-record";
import { isPositive } from "../../state/numbers";
import { steadyNow } from "../../state/when";
import { isPriceOfNow } from "../bitget-clock";
import { BITGET_TICKER_SYMBOLS, venueIdOf } from "../catalogue";
import { bitgetWire, channelData } from "../lines/socket-stream";
import type { BitgetMarket } from "../market-types";
import { numberOf } from "../numbers";
import { isBitgetMarket } from "../rest/bitget-rest";
import { PolledTicker } from "./polled-ticker";

export const TICKER_POLL_AFTER_MS = 10_000;
const AGE = { maxAgeMs: 30_000, maxAheadMs: 5000 };

export interface BitgetPriceTick {
  symbol: string;
  marketType: BitgetMarket;
  bid: number;
  ask: number;
  last: number;
  /** The time of the price on Bitget's clock, in ISO 8601. */
  ts: string;
}

/**
 * Streams the live price of a crypto symbol. While the socket is silent, requests the price once a second instead.
 * After 45 s without any price, the stream ends and calls the `onClose` callback.
 */
export class BitgetTickerStream extends PolledTicker<BitgetPriceTick> {
  readonly exSymbol: string;
  private readonly _instType: string;
  /** When the socket last sent a price, and when the watchdog last ran. Both by `steadyNow`. */
  private _socketHeardAt = 0;
  private _lookedAt = 0;
  private _lastAcceptedSourceTs = 0;

  constructor(
    symbol: string,
    readonly marketType: BitgetMarket = "spot",
  ) {
    const exSymbol = (isBitgetMarket(marketType) && venueIdOf(BITGET_TICKER_SYMBOLS, symbol)) || "";
    const instType = marketType === "usdt-futures" ? "USDT-FUTURES" : "SPOT";
    const subscription = { instType, channel: "ticker", instId: exSymbol };
    super(symbol, exSymbol ? bitgetWire(subscription) : null);
    this.exSymbol = exSymbol;
    this._instType = instType;
  }

  onPrice(callback: (tick: BitgetPriceTick) => void): this {
    this.callback = callback;
    return this;
  }

  override connect(): void {
    this._socketHeardAt ||= steadyNow();
    this._lookedAt ||= steadyNow();
    super.connect();
  }

  /**
   * Returns false for a price that is old, far in the future, or not newer than the last accepted price. Prices from
   * the socket and from requests are compared with each other.
   */
  acceptSourceTime(ts: number, sentAt?: unknown): boolean {
    if (!isPriceOfNow(ts, sentAt, AGE) || ts <= this._lastAcceptedSourceTs) return false;
    this._lastAcceptedSourceTs = ts;
    return true;
  }

  protected override handleMessage(message: unknown): void {
    const push = channelData(message, "ticker");
    const ticker = push?.data[0];
    if (!isRecord(ticker) || push?.arg.instType !== this._instType) return;
    // The entry itself may also name the pair, so check all names.
    const names = [push.arg.instId, ticker.instId ?? this.exSymbol, ticker.symbol ?? this.exSymbol];
    if (names.some((name) => name !== this.exSymbol)) return;
    if (!this._accept(ticker, isRecord(message) ? message.ts : undefined)) return;
    this._socketHeardAt = steadyNow();
    this.heard();
    this.stopPoll();
  }

  protected override watchdog(): void {
    const now = steadyNow();
    const sinceLook = now - this._lookedAt;
    this._lookedAt = now;
    if (now - this._socketHeardAt > TICKER_POLL_AFTER_MS) {
      // If this check itself is late, the computer has slept and the connection may be dead. Open a new one.
      if (sinceLook > TICKER_POLL_AFTER_MS) {
        this.listen();
        this.renewLine();
      }
      this._ask();
    }
    if (!this.hasFallenSilent()) return;
    this.teardown(true);
    this.reportClose();
  }

  protected override gaveUp(): void {
    this._ask();
  }

  protected override teardown(isEnd: boolean): void {
    this.stopPoll();
    super.teardown(isEnd);
  }

  protected override polled(ticker: Record<string, unknown>, requestTime: unknown): void {
    this._accept(ticker, requestTime);
  }

  private _ask(): void {
    this.startPoll(this.exSymbol, this.marketType === "spot" ? "spot" : "futures");
  }

  /** Passes the price to the callback. Returns false for a price that is invalid or not newer than the last one. */
  private _accept(ticker: Record<string, unknown>, sentAt: unknown): boolean {
    const last = numberOf(ticker.lastPr);
    const ts = numberOf(ticker.ts);
    if (!isPositive(last) || !this.acceptSourceTime(ts, sentAt)) return false;
    this.listen();
    const [bid, ask] = [numberOf(ticker.bidPr), numberOf(ticker.askPr)];
    const quoted = isPositive(bid) && isPositive(ask) ? { bid, ask } : { bid: last, ask: last };
    const { symbol, marketType } = this;
    this.callback?.({ symbol, marketType, ...quoted, last, ts: new Date(ts).toISOString() });
    return true;
  }
}
