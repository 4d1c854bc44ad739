import type { Session } from "./cdp";
import type { HostMessage } from "./page-shell";

/** Longer texts cross faster in pieces. */
const PIECE = 256 * 1024;
const PAUSE_MS = 2;

/**
 * Carries messages to the page in their order. The first goes at once; what comes while the page still takes it waits
 * and follows as one bundle, so that thousands of ticks a second cost a few hundred crossings.
 */
export class Outbox {
  private waiting: string[] = [];
  private busy = false;

  constructor(private readonly getSession: () => Session | undefined) {}

  post(message: HostMessage): void {
    // Without a page nobody listens.
    if (!this.getSession()) return;
    this.waiting.push(JSON.stringify(message));
    if (!this.busy) void this.carry();
  }

  private async carry(): Promise<void> {
    this.busy = true;
    while (this.waiting.length > 0) {
      const text = `[${this.waiting.join(",")}]`;
      this.waiting = [];
      await this.deliver(text).catch(() => {});
      await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
    }
    this.busy = false;
  }

  private async deliver(text: string): Promise<void> {
    const session = this.getSession();
    const sent: Promise<unknown>[] = [];
    for (let start = 0; start < text.length; start += PIECE) {
      const piece = JSON.stringify(text.slice(start, start + PIECE));
      const expression = `globalThis.__shellDeliver?.(${piece},${start === 0},${start + PIECE >= text.length})`;
      if (session) sent.push(session.send("Runtime.evaluate", { expression, silent: true }));
    }
    await Promise.all(sent);
  }
}
