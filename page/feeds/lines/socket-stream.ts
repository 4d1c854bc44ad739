import { isRecord } from "../../../src/page-api/is-record";
import { steadyNow } from "../../state/when";
import { BITGET_PUBLIC_WS, OKX_PUBLIC_WS } from "../endpoints";

export const STREAM_RECONNECT_ATTEMPTS = 3;
export const STREAM_RECONNECT_DELAYS_MS = [1000, 2000, 5000] as const;
export const STREAM_WATCHDOG_MS = 2500;
export const STREAM_SILENCE_MS = 45_000;
/** How long the old connection stays open beside a new one, for streams that must not miss any message. */
export const LINE_OVERLAP_MS = 10_000;
const BITGET_PING_MS = 30_000;
const OKX_PING_MS = 25_000;

export interface StreamWire {
  address: string;
  /** The argument of the "subscribe" message, which is sent each time the socket opens. */
  subscription?: Readonly<Record<string, string>>;
  pingMs?: number;
}

export const bitgetWire = (subscription: Record<string, string>): StreamWire => ({
  address: BITGET_PUBLIC_WS,
  subscription,
  pingMs: BITGET_PING_MS,
});

export const okxWire = (subscription: Record<string, string>): StreamWire => ({
  address: OKX_PUBLIC_WS,
  subscription,
  pingMs: OKX_PING_MS,
});

/** An open connection to an exchange, or to the server's price stream. */
export interface Line {
  send?(text: string): void;
  close(): void;
}

export interface LineEvents {
  opened(): void;
  received(data: unknown): void;
  closed(): void;
}

/**
 * A public stream of market data, usually for one symbol. The stream reconnects by itself, and gives up after four
 * connections in a row without data. If no data come for 45 s, the stream opens a new connection. After `disconnect`,
 * the stream can't be used again.
 */
export abstract class SocketStream<T> {
  readonly reconnect = { attempts: 0, giveUp: false };
  protected callback: ((data: T) => void) | undefined;
  protected closedByUser = false;
  protected isOpen = false;
  protected readonly watchdogMs: number = STREAM_WATCHDOG_MS;
  /** How long to read the old connection after the new one has opened. Meanwhile, the same message may come twice. */
  protected readonly overlapMs: number = 0;
  private _closeCallback: (() => void) | undefined;
  private _openCallback: (() => void) | undefined;
  private _line: Line | undefined;
  /** A connection that the exchange will soon close. The stream uses it until the new connection has opened. */
  private _leavingLine: Line | undefined;
  /** When data last came, or when the stream began to wait for data. By `steadyNow`. */
  private _lastDataAt = 0;
  private _pingTimer: ReturnType<typeof setInterval> | undefined;
  private _watchdogTimer: ReturnType<typeof setInterval> | undefined;
  private _reconnectTimer: ReturnType<typeof setTimeout> | undefined;
  private _overlapTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    /** The terminal's name for the symbol, which most streams add to their records. */
    readonly symbol: string,
    private readonly _wire: StreamWire | null,
  ) {}

  protected abstract handleMessage(message: unknown): void;

  /** Returns true if the exchange has this stream for the symbol. */
  isAvailable(): boolean {
    return this._wire !== null;
  }

  onClose(callback: () => void): this {
    this._closeCallback = callback;
    return this;
  }

  /**
   * Calls `callback` when the stream has connected, for the first time or after a break. The data sent before that are
   * missing, so the callback can request them. It isn't called if the new connection replaces one that still works.
   */
  onOpen(callback: () => void): this {
    this._openCallback = callback;
    return this;
  }

  connect(): void {
    if (!this._wire || this.closedByUser || this._line) return;
    if (this._watchdogTimer === undefined) {
      this.listen();
      this._watchdogTimer = setInterval(() => this.watchdog(), this.watchdogMs);
    }
    let line: Line;
    try {
      line = this.open(this._wire.address, {
        opened: () => line === this._line && this._opened(line),
        received: (data) => (line === this._line || line === this._leavingLine) && this._received(line, data),
        closed: () => this._ended(line),
      });
    } catch {
      this._scheduleReconnect();
      return;
    }
    this._line = line;
  }

  /** Restarts a stream that gave up. The stream gets only one attempt, or all attempts again if `isFresh` is true. */
  retry({ isFresh = false } = {}): void {
    if (isFresh) this.reconnect.attempts = 0;
    if (!this.reconnect.giveUp) return;
    this.reconnect.giveUp = false;
    this.connect();
  }

  disconnect(): void {
    this.closedByUser = true;
    this.teardown(true);
  }

  protected open(address: string, events: LineEvents): Line {
    const socket = new WebSocket(address);
    socket.onopen = events.opened;
    socket.onmessage = ({ data }) => events.received(data);
    socket.onclose = events.closed;
    return socket;
  }

  /** Restarts the measurement of how long the exchange has sent no data. */
  protected listen(): void {
    this._lastDataAt = steadyNow();
  }

  /**
   * Call for every message with data. Only data reset the number of failed attempts. If opening a connection did, an
   * exchange that closes each connection at once would be contacted every second, and could block the user's address.
   */
  protected heard(): void {
    this.listen();
    this.reconnect.attempts = 0;
  }

  protected hasFallenSilent(): boolean {
    return steadyNow() - this._lastDataAt > STREAM_SILENCE_MS;
  }

  protected watchdog(): void {
    if (!this.hasFallenSilent()) return;
    this.teardown(false);
    this.reportClose();
  }

  /** Stops the timers and closes the connections. If `isEnd` is false, the stream then connects again. */
  protected teardown(isEnd: boolean): void {
    clearInterval(this._pingTimer);
    clearInterval(this._watchdogTimer);
    this._watchdogTimer = undefined;
    if (!isEnd) {
      this.renewLine();
      return;
    }
    clearTimeout(this._reconnectTimer);
    this._closeLines();
  }

  /**
   * Closes the connection and schedules a new one. Doesn't wait for the close event, because a dead connection reports
   * it only after a minute.
   */
  protected renewLine(): void {
    if (!this._line && !this._leavingLine) return;
    this._closeLines();
    this.closed();
    this._scheduleReconnect();
  }

  protected reportClose(): void {
    this._closeCallback?.();
  }

  /** Called when a connection has opened, before its first data. */
  protected opened(): void {}

  /** Called when the stream has lost its connection, but not after a call of `disconnect`. */
  protected closed(): void {}

  /** Called when the exchange has answered a ping. The connection works, but the data may still be outdated. */
  protected ponged(): void {}

  /** Returns how long to wait before the next attempt, in ms. Null means that the stream gives up. */
  protected reconnectDelay(attempts: number): number | null {
    return attempts < STREAM_RECONNECT_ATTEMPTS ? (STREAM_RECONNECT_DELAYS_MS[attempts] ?? 5000) : null;
  }

  /** Called when the stream stops reconnecting. By default does nothing, as `watchdog` reports the missing data. */
  protected gaveUp(): void {}

  private _opened(line: Line): void {
    const { subscription, pingMs } = this._wire as StreamWire;
    this.isOpen = true;
    this.opened();
    if (subscription) send(line, JSON.stringify({ op: "subscribe", args: [subscription] }));
    clearInterval(this._pingTimer);
    if (pingMs) this._pingTimer = setInterval(() => send(line, "ping"), pingMs);
    if (!this._leavingLine) this._openCallback?.();
    else if (this.overlapMs > 0) this._overlapTimer = setTimeout(() => this._leave(), this.overlapMs);
    else this._leave();
  }

  private _ended(line: Line): void {
    if (line === this._leavingLine) this._leave();
    else if (line !== this._line) return;
    else if (!this._leavingLine) this.renewLine();
    else {
      this._line = undefined;
      this.isOpen = false;
      this._scheduleReconnect();
    }
  }

  /**
   * Call when the exchange has announced that it will close `line`. The stream uses `line` until a new connection has
   * opened.
   */
  private _replace(line: Line): void {
    if (line !== this._line) return;
    this._leave();
    this._leavingLine = line;
    this._line = undefined;
    this.isOpen = false;
    // Wait before connecting, because the exchange may soon close the new connection, too.
    this._scheduleReconnect();
  }

  private _leave(): void {
    const line = this._leavingLine;
    if (!line) return;
    clearTimeout(this._overlapTimer);
    this._leavingLine = undefined;
    line.close();
    if (!this.isOpen) this.closed();
  }

  private _closeLines(): void {
    clearInterval(this._pingTimer);
    clearTimeout(this._overlapTimer);
    const lines = [this._line, this._leavingLine];
    this._line = undefined;
    this._leavingLine = undefined;
    this.isOpen = false;
    for (const line of lines) line?.close();
  }

  private _received(line: Line, data: unknown): void {
    if (this.closedByUser) return;
    if (data === "pong") {
      this.ponged();
      return;
    }
    let message: unknown;
    try {
      message = JSON.parse(String(data));
    } catch {
      return;
    }
    if (isFarewell(message)) this._replace(line);
    else this.handleMessage(message);
  }

  private _scheduleReconnect(): void {
    const { reconnect } = this;
    if (this.closedByUser || reconnect.giveUp) return;
    const delay = this.reconnectDelay(reconnect.attempts);
    if (delay === null) {
      reconnect.giveUp = true;
      this.gaveUp();
      return;
    }
    reconnect.attempts++;
    clearTimeout(this._reconnectTimer);
    this._reconnectTimer = setTimeout(() => this.connect(), delay);
  }
}

/** Returns true for the message with which OKX or Binance announces that it will soon close the connection. */
const isFarewell = (message: unknown): boolean =>
  isRecord(message) && ((message.event === "notice" && message.code === "64008") || message.e === "serverShutdown");

function send(line: Line, text: string): void {
  try {
    line.send?.(text);
  } catch {
    // Ignore the error, because the connection is closing, and its close event follows.
  }
}

export interface ChannelPush {
  arg: Record<string, unknown>;
  action: unknown;
  data: unknown[];
}

/** Returns the content of a message, or null if the message belongs to another channel or contains no data. */
export function channelData(message: unknown, channel: string): ChannelPush | null {
  if (!isRecord(message) || !isRecord(message.arg) || message.arg.channel !== channel) return null;
  const { arg, action, data } = message;
  return Array.isArray(data) && data.length > 0 ? { arg, action, data } : null;
}
