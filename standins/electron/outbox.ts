import type { Session } from "./cdp";
import type { HostMessage } from "./page-shell";

/** The largest length of a part, in characters. Longer messages are sent in parts, because this is faster. */
const PIECE = 256 * 1024;
const BUNDLE_MS = 2;

/**
 * Sends messages to the page in their order. The answer to a request is sent at once, together with all messages that
 * wait before it. Any other message is sent at once if nothing was sent in the last 2 ms. Otherwise, it waits for more
 * messages, but at most 2 ms, because sending thousands of ticks per second one by one would be slow.
 */
export class Outbox {
  private waiting: string[] = [];
  private lastTrip = 0;
  private timer: NodeJS.Timeout | undefined;

  constructor(
    private readonly getSession: () => Session | undefined,
    private readonly frame: { context: { uniqueContextId?: string } },
  ) {}

  post(message: HostMessage): void {
    // Without a page, nobody can receive the message.
    if (!this.getSession()) return;
    this.waiting.push(JSON.stringify(message));
    const isQuiet = performance.now() - this.lastTrip > BUNDLE_MS;
    if (message.kind === "answer" || (isQuiet && !this.timer)) this.carry();
    else this.timer ??= setTimeout(() => this.carry(), BUNDLE_MS);
  }

  private carry(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.lastTrip = performance.now();
    const text = `[${this.waiting.join(",")}]`;
    this.waiting = [];
    for (let start = 0; start < text.length; start += PIECE) {
      const piece = JSON.stringify(text.slice(start, start + PIECE));
      const expression = `globalThis.__shellDeliver?.(${piece},${start === 0},${start + PIECE >= text.length})`;
      this.getSession()
        ?.send("Runtime.evaluate", { expression, silent: true, ...this.frame.context })
        .catch(() => {});
    }
  }
}
