import { afterEach, beforeEach, vi } from "vitest";
import { ForeignClock } from "../../state/when";
import { bitgetClock } from "../bitget-clock";

/** Call at the top of a test file. Each test then starts without sockets, and with fake timers. */
export function playSockets(): void {
  beforeEach(() => {
    vi.useFakeTimers({ now: Date.UTC(2026, 0, 5, 12) });
    FakeSocket.all = [];
    Object.assign(bitgetClock, new ForeignClock());
    vi.stubGlobal("WebSocket", FakeSocket);
  });
  afterEach(() => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
  });
}

/** Replaces `WebSocket` in tests. The test plays the server: it opens the socket and sends messages with `push`. */
export class FakeSocket {
  static readonly OPEN = 1;
  static all: FakeSocket[] = [];
  static get last(): FakeSocket {
    return FakeSocket.all.at(-1) as FakeSocket;
  }
  readyState = 0;
  sent: string[] = [];
  onopen?: () => void;
  onmessage?: (event: { data: string }) => void;
  onclose?: () => void;
  constructor(readonly address: string) {
    FakeSocket.all.push(this);
  }
  open() {
    this.readyState = 1;
    this.onopen?.();
  }
  push(message: unknown) {
    this.onmessage?.({ data: JSON.stringify(message) });
  }
  send(text: string) {
    this.sent.push(text);
  }
  close() {
    if (this.readyState === 3) return;
    this.readyState = 3;
    // As with a real socket, the close event comes later, because the server must answer first.
    setTimeout(() => this.onclose?.(), 0);
  }
}
