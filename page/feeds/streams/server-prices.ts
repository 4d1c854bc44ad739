import { isRecord } from "../../../src/page-api/is-record";
import { worldTime } from "../../state/when";
import { OANDA_STREAM_INSTRUMENTS, venueIdOf } from "../catalogue";
import { type Line, type LineEvents, SocketStream } from "../lines/socket-stream";
import { numberOf } from "../numbers";

export interface PriceTick {
  symbol: string;
  bid: number;
  ask: number;
  /** The time in ISO 8601 format. */
  ts: string;
}

const SYMBOLS = new Map(Object.entries(OANDA_STREAM_INSTRUMENTS).map(([symbol, id]) => [id, symbol]));

/**
 * Streams prices of currencies, metals and indices. Calls the `onClose` callback if the server can't be reached. The
 * terminal doesn't use this stream at present.
 */
export class OandaPriceStream extends SocketStream<PriceTick> {
  constructor(symbols: readonly string[]) {
    const ids = symbols.flatMap((symbol) => venueIdOf(OANDA_STREAM_INSTRUMENTS, symbol) ?? []);
    super(symbols.join(","), ids.length > 0 ? { address: ids.join(",") } : null);
  }

  onPrice(callback: (price: PriceTick) => void): this {
    this.callback = callback;
    return this;
  }

  /** Lets the main process open the connection, because only the main process can sign in to the server. */
  protected override open(instruments: string, events: LineEvents): Line {
    const stream = window.terminal?.marketStream;
    if (!stream) throw new Error("no host");
    const leave = stream.onEvent(({ instruments: ofInstruments, ...event }) => {
      if (ofInstruments !== instruments) return;
      if (event.type === "opened") events.opened();
      else if (event.type === "closed") events.closed();
      else this.handleMessage(event);
    });
    stream.start(instruments).then((isStarted) => isStarted === true || events.closed(), events.closed);
    return {
      close: () => {
        leave();
        void stream.stop(instruments);
      },
    };
  }

  protected override handleMessage(message: unknown): void {
    if (!isRecord(message) || message.type !== "price") return;
    const symbol = SYMBOLS.get(String(message.instrument));
    const [bid, ask] = [numberOf(message.bid), numberOf(message.ask)];
    if (!symbol || !Number.isFinite(bid) || !Number.isFinite(ask)) return;
    this.heard();
    const ts = typeof message.time === "string" ? message.time : new Date(worldTime()).toISOString();
    this.callback?.({ symbol, bid, ask, ts });
  }

  /** Does nothing: currencies, metals and indices aren't traded at all hours, so missing prices aren't an error. */
  protected override watchdog(): void {}

  protected override gaveUp(): void {
    this.reportClose();
  }
}
