import { isRecord } from "../../../src/page-api/is-record";
import { SERVER_ORIGIN } from "../../state/server/api-client";
import { entryIn, OANDA_STREAM_INSTRUMENTS } from "../catalogue";
import { numberOf } from "../numbers";
import { type Line, type LineEvents, SocketStream } from "./socket-stream";

export interface PriceTick {
  symbol: string;
  bid: number;
  ask: number;
  /** ISO 8601 */
  ts: string;
}

const SYMBOLS = new Map(Object.entries(OANDA_STREAM_INSTRUMENTS).map(([symbol, id]) => [id, symbol]));

/** Prices of currencies, metals and indices through the server. `onClose` is called when it can't be reached. */
export class OandaPriceStream extends SocketStream<PriceTick> {
  constructor(symbols: readonly string[]) {
    const ids = symbols.flatMap((symbol) => entryIn(OANDA_STREAM_INSTRUMENTS, symbol) ?? []);
    const address = `${SERVER_ORIGIN}/api/market/stream?instruments=${encodeURIComponent(ids.join(","))}`;
    super(symbols.join(","), ids.length > 0 ? { address } : null);
  }

  onPrice(callback: (price: PriceTick) => void): this {
    this.callback = callback;
    return this;
  }

  protected override open(address: string, events: LineEvents): Line {
    const source = new EventSource(address, { withCredentials: true });
    source.onopen = events.opened;
    source.onmessage = ({ data }) => events.received(data);
    source.onerror = () => {
      // Else it would try again by itself, beside this stream's own tries.
      source.close();
      events.closed();
    };
    return source;
  }

  protected override handleMessage(message: unknown): void {
    if (!isRecord(message) || message.type !== "price") return;
    const symbol = SYMBOLS.get(String(message.instrument));
    const [bid, ask] = [numberOf(message.bid), numberOf(message.ask)];
    if (!symbol || !Number.isFinite(bid) || !Number.isFinite(ask)) return;
    const ts = typeof message.time === "string" ? message.time : new Date().toISOString();
    this.callback?.({ symbol, bid, ask, ts });
  }

  /** A market that rests at night is no fault. */
  protected override watchdog(): void {}

  protected override gaveUp(): void {
    this.reportClose();
  }
}
