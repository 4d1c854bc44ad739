import { isRecord } from "../../../../src/page-api/is-record";
import { isPriceOfNow } from "../../../feeds/bitget-clock";
import { bitgetWire, channelData, STREAM_SILENCE_MS } from "../../../feeds/lines/socket-stream";
import { numberOf } from "../../../feeds/numbers";
import { PolledTicker } from "../../../feeds/streams/polled-ticker";
import { isPositive } from "../../../state/numbers";
import { steadyNow } from "../../../state/when";

/** The price that the exchange uses to value futures positions and to liquidate them. */
export interface MarkTick {
  mark: number;
  /** The price of the last trade. If the exchange sends none, this is the mark price. */
  last: number;
  /** When the exchange measured the price, by the exchange's clock, in ms. */
  ts: number;
}

const INST_TYPE = "USDT-FUTURES";
const POLL_AFTER_MS = 10_000;
const EXPIRES_MS = 5000;
const WATCHDOG_MS = 1000;
const RECONNECT_DELAYS_MS = [500, 1000, 2000, 5000, 10_000] as const;
const SLOW_RECONNECT_MS = 30_000;
const AGE = { maxAgeMs: 3000, maxAheadMs: 2000 };

/**
 * Streams the mark price of one pair. Reports null when the last price is too old. While the socket is silent, the
 * price is requested once a second. A lost connection is retried without end.
 */
export class MarkStream extends PolledTicker<MarkTick | null> {
  protected override readonly watchdogMs = WATCHDOG_MS;
  private _lastExchangeTs = 0;
  /** This and the next two fields are `steadyNow` times. */
  private _acceptedAt = 0;
  private _socketAcceptedAt = steadyNow();
  private _socketRenewedAt = steadyNow();
  private _isKnown = false;

  constructor(
    private readonly _pair: string,
    onMark: (tick: MarkTick | null) => void,
  ) {
    super(_pair, bitgetWire({ instType: INST_TYPE, channel: "ticker", instId: _pair }));
    this.callback = onMark;
  }

  protected override handleMessage(message: unknown): void {
    const push = channelData(message, "ticker");
    if (!push || push.arg.instType !== INST_TYPE || push.arg.instId !== this._pair) return;
    const [ticker] = push.data;
    if (!isRecord(ticker) || (ticker.instId !== this._pair && ticker.symbol !== this._pair)) return;
    if (!this._accept(ticker, isRecord(message) ? message.ts : undefined)) return;
    this._socketAcceptedAt = steadyNow();
    this.heard();
    this.stopPoll();
  }

  protected override watchdog(): void {
    const now = steadyNow();
    if (now - this._socketAcceptedAt > POLL_AFTER_MS) this.startPoll(this._pair, "futures");
    if (this._isKnown && now - this._acceptedAt > EXPIRES_MS) {
      this._isKnown = false;
      this.callback?.(null);
    }
    // Reconnect after a long silence, because a dead connection isn't always reported as closed.
    if (now - Math.max(this._socketAcceptedAt, this._socketRenewedAt) <= STREAM_SILENCE_MS) return;
    this._socketRenewedAt = now;
    this.renewLine();
  }

  protected override reconnectDelay(attempts: number): number {
    const delay = RECONNECT_DELAYS_MS[attempts];
    if (delay === undefined) this.startPoll(this._pair, "futures");
    return delay ?? SLOW_RECONNECT_MS;
  }

  protected override teardown(isEnd: boolean): void {
    if (isEnd) this.stopPoll();
    super.teardown(isEnd);
  }

  protected override polled(ticker: Record<string, unknown>, requestTime: unknown): void {
    this._accept(ticker, requestTime);
  }

  /** Reports a price unless it is too old by the exchange's clock, or not newer than the last one. */
  private _accept(ticker: Record<string, unknown>, messageTs: unknown): boolean {
    const [mark, last, ts] = [ticker.markPrice, ticker.lastPr, ticker.ts].map(numberOf) as [number, number, number];
    if (!isPositive(mark) || !isPriceOfNow(ts, messageTs, AGE) || ts <= this._lastExchangeTs) return false;
    this._lastExchangeTs = ts;
    this._acceptedAt = steadyNow();
    this._isKnown = true;
    this.callback?.({ mark, last: isPositive(last) ? last : mark, ts });
    return true;
  }
}
