import { afterEach, beforeEach, vi } from "vitest";
import { ForeignClock } from "../../state/when";
import { bitgetClock } from "../bitget-clock";

/** Each test begins without sockets, at a time that passes only by `vi`. */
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

/** For tests: a socket whose other end the test plays. */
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
    // Closing takes the other end's answer.
    setTimeout(() => this.onclose?.(), 0);
  }
}
