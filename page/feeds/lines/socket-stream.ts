import { isRecord } from "../../../src/page-api/is-record";
import { steadyNow } from "../../state/when";
import { BITGET_PUBLIC_WS, OKX_PUBLIC_WS } from "../endpoints";

export const STREAM_RECONNECT_ATTEMPTS = 3;
export const STREAM_RECONNECT_DELAYS_MS = [1000, 2000, 5000] as const;
export const STREAM_WATCHDOG_MS = 2500;
export const STREAM_SILENCE_MS = 45_000;
/** How long an old line is read beside the new one where every single message counts. */
export const LINE_OVERLAP_MS = 10_000;
const BITGET_PING_MS = 30_000;
const OKX_PING_MS = 25_000;

/** How a venue is spoken to. */
export interface StreamWire {
  address: string;
  /** The one subscription of the socket, sent whenever it opens. */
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

/** The open line to a venue. */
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
 * One public feed of one symbol. It reconnects by itself, and gives up when four lines in a row brought nothing; a feed
 * that falls silent is torn down and opened anew. It is used once: `disconnect` is final.
 */
export abstract class SocketStream<T> {
  readonly reconnect = { attempts: 0, giveUp: false };
  protected callback: ((data: T) => void) | undefined;
  protected closedByUser = false;
  protected isOpen = false;
  protected readonly watchdogMs: number = STREAM_WATCHDOG_MS;
  /** How long the line before is read on when the next one has opened. Then the same may come twice. */
  protected readonly overlapMs: number = 0;
  private _closeCallback: (() => void) | undefined;
  private _openCallback: (() => void) | undefined;
  private _line: Line | undefined;
  /** The exchange is about to close it; it serves until the next one has opened. */
  private _leavingLine: Line | undefined;
  /** A moment of `steadyNow`. */
  private _heardAt = 0;
  private _pingTimer: ReturnType<typeof setInterval> | undefined;
  private _watchdogTimer: ReturnType<typeof setInterval> | undefined;
  private _reconnectTimer: ReturnType<typeof setTimeout> | undefined;
  private _overlapTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    /** The terminal's name, which every record carries. */
    readonly symbol: string,
    private readonly _wire: StreamWire | null,
  ) {}

  protected abstract handleMessage(message: unknown): void;

  /** Whether the venue serves the symbol. */
  isAvailable(): boolean {
    return this._wire !== null;
  }

  onClose(callback: () => void): this {
    this._closeCallback = callback;
    return this;
  }

  /** Called each time that the line opens after a break: what the venue sent before is missing. */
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

  /** Lets a stream that gave up try once more; as at first when there is a new reason to hope. */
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

  /** The venue's silence is counted from now. */
  protected listen(): void {
    this._heardAt = steadyNow();
  }

  /**
   * The venue sent data. Only that makes a line a good one: an exchange that closes each as soon as it opens must not be
   * asked for a new one every second, or it refuses the whole address.
   */
  protected heard(): void {
    this.listen();
    this.reconnect.attempts = 0;
  }

  protected hasFallenSilent(): boolean {
    return steadyNow() - this._heardAt > STREAM_SILENCE_MS;
  }

  protected watchdog(): void {
    if (!this.hasFallenSilent()) return;
    this.teardown(false);
    this.reportClose();
  }

  /** Unless it is the end, a new line follows. */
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

  /** Leaves the line for a new one, without waiting for its end: a dead one takes a minute to notice that it is closed. */
  protected renewLine(): void {
    if (!this._line && !this._leavingLine) return;
    this._closeLines();
    this.closed();
    this._scheduleReconnect();
  }

  protected reportClose(): void {
    this._closeCallback?.();
  }

  /** Its data are still to come. */
  protected opened(): void {}

  /** Not by the user. */
  protected closed(): void {}

  /** The line lives, which says nothing of the data. */
  protected ponged(): void {}

  /** Before the next try; null when there is none. */
  protected reconnectDelay(attempts: number): number | null {
    return attempts < STREAM_RECONNECT_ATTEMPTS ? (STREAM_RECONNECT_DELAYS_MS[attempts] ?? 5000) : null;
  }

  /** Nobody is told here: the watchdog reports the silence that follows. */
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

  /** The exchange has said that it will close the line: the next one opens before. */
  private _replace(line: Line): void {
    if (line !== this._line) return;
    this._leave();
    this._leavingLine = line;
    this._line = undefined;
    this.isOpen = false;
    // Not at once: the next one may be told the same.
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

/** What OKX and Binance say some time before they close a line. */
const isFarewell = (message: unknown): boolean =>
  isRecord(message) && ((message.event === "notice" && message.code === "64008") || message.e === "serverShutdown");

function send(line: Line, text: string): void {
  try {
    line.send?.(text);
  } catch {
    // Its close follows.
  }
}

export interface ChannelPush {
  arg: Record<string, unknown>;
  action: unknown;
  data: unknown[];
}

/** What a message brings, when it is the channel's own and holds something. */
export function channelData(message: unknown, channel: string): ChannelPush | null {
  if (!isRecord(message) || !isRecord(message.arg) || message.arg.channel !== channel) return null;
  const { arg, action, data } = message;
  return Array.isArray(data) && data.length > 0 ? { arg, action, data } : null;
}
