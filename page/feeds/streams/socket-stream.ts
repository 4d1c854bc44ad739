import { isRecord } from "../../state/storage/create-store";
import { BITGET_PUBLIC_WS, OKX_PUBLIC_WS } from "../endpoints";

export const STREAM_RECONNECT_ATTEMPTS = 3;
export const STREAM_RECONNECT_DELAYS_MS = [1000, 2000, 5000] as const;
export const STREAM_WATCHDOG_MS = 2500;
export const STREAM_SILENCE_MS = 45_000;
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

/**
 * One public feed of one symbol. It reconnects by itself, and gives up when it was refused four times in a row; a feed
 * that falls silent is torn down and opened anew. It is used once: `disconnect` is final.
 */
export abstract class SocketStream<T> {
  readonly reconnect = { attempts: 0, giveUp: false };
  protected callback: ((data: T) => void) | undefined;
  protected closedByUser = false;
  /** When the venue last sent data, in ms. */
  protected lastDataTs = 0;
  protected readonly watchdogMs: number = STREAM_WATCHDOG_MS;
  private _closeCallback: (() => void) | undefined;
  private _socket: WebSocket | undefined;
  private _pingTimer: ReturnType<typeof setInterval> | undefined;
  private _watchdogTimer: ReturnType<typeof setInterval> | undefined;
  private _reconnectTimer: ReturnType<typeof setTimeout> | undefined;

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

  connect(): void {
    if (!this._wire || this.closedByUser || this._socket) return;
    if (this._watchdogTimer === undefined) {
      this.lastDataTs = Date.now();
      this._watchdogTimer = setInterval(() => this.watchdog(), this.watchdogMs);
    }
    let socket: WebSocket;
    try {
      socket = new WebSocket(this._wire.address);
    } catch {
      this._scheduleReconnect();
      return;
    }
    this._socket = socket;
    const isMine = () => this._socket === socket;
    socket.onopen = () => isMine() && this._opened(socket);
    socket.onmessage = ({ data }) => isMine() && this._received(data);
    socket.onclose = () => {
      if (!isMine()) return;
      this._socket = undefined;
      clearInterval(this._pingTimer);
      this._scheduleReconnect();
    };
  }

  disconnect(): void {
    this.closedByUser = true;
    this.teardown(true);
  }

  protected watchdog(): void {
    if (Date.now() - this.lastDataTs <= STREAM_SILENCE_MS) return;
    this.teardown(false);
    this.reportClose();
  }

  /** Unless it is the end, the closing of the socket opens a new one. */
  protected teardown(isEnd: boolean): void {
    clearInterval(this._pingTimer);
    clearInterval(this._watchdogTimer);
    this._watchdogTimer = undefined;
    const socket = this._socket;
    if (isEnd) {
      clearTimeout(this._reconnectTimer);
      this._socket = undefined;
    }
    socket?.close();
  }

  /** Its close opens a new one. */
  protected closeSocket(): void {
    this._socket?.close();
  }

  protected reportClose(): void {
    this._closeCallback?.();
  }

  /** An opened socket is as good as a new one. */
  protected opened(): void {
    Object.assign(this.reconnect, { attempts: 0, giveUp: false });
  }

  /** Before the next try; null when there is none. */
  protected reconnectDelay(attempts: number): number | null {
    return attempts < STREAM_RECONNECT_ATTEMPTS ? (STREAM_RECONNECT_DELAYS_MS[attempts] ?? 5000) : null;
  }

  /** Nobody is told here: the watchdog reports the silence that follows. */
  protected gaveUp(): void {}

  private _opened(socket: WebSocket): void {
    const { subscription, pingMs } = this._wire as StreamWire;
    this.opened();
    if (subscription) send(socket, JSON.stringify({ op: "subscribe", args: [subscription] }));
    clearInterval(this._pingTimer);
    if (pingMs) this._pingTimer = setInterval(() => send(socket, "ping"), pingMs);
  }

  private _received(data: unknown): void {
    if (this.closedByUser || data === "pong") return;
    let message: unknown;
    try {
      message = JSON.parse(String(data));
    } catch {
      return;
    }
    this.handleMessage(message);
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

function send(socket: WebSocket, text: string): void {
  if (socket.readyState !== WebSocket.OPEN) return;
  try {
    socket.send(text);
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
