import { setTimeout as wait } from "node:timers/promises";

/** How often the followed data is stored, in ms. So a change appears up to this much later than wanted. */
const EVERY_MS = 100;

/** How long an answer takes, in ms. Much shorter than the lists are late, because real servers answer quickly. */
const ANSWER_MS = 100;

interface Sample {
  at: number;
  value: unknown;
}

interface Followed {
  read(): unknown;
  /** What `read` has returned, oldest first. The first entry is the one to show now. */
  past: Sample[];
}

/**
 * Makes the simulated servers and the bridge as late as real ones. Lists, accounts and positions show each change `ms`
 * later. Events report a change at once, and every second event comes twice. So an event arrives before the answer to
 * its command, and the answer arrives before the change appears in the lists.
 */
export class Lateness {
  private readonly followed = new Map<string, Followed>();
  private timer: NodeJS.Timeout | undefined;
  private events = 0;

  constructor(readonly ms = 0) {}

  /**
   * Returns what `read` returned `ms` ago. The first call for a `key` returns the current data, because the data is
   * stored only from then on.
   */
  shown<T>(key: string, read: () => T): T {
    if (this.ms === 0) return read();
    const past = this.followed.get(key)?.past ?? [sampleOf(read)];
    if (!this.followed.has(key)) this.followed.set(key, { read, past });
    this.timer ??= setInterval(() => this.storeAll(), EVERY_MS).unref();
    return past[0]?.value as T;
  }

  /** Resolves when an answer that is ready now may be sent. */
  async answer(): Promise<void> {
    if (this.ms > 0) await wait(ANSWER_MS);
  }

  /** Sends an event, and every second event twice. */
  send(event: () => void): void {
    event();
    if (this.ms > 0 && ++this.events % 2 === 0) event();
  }

  end(): void {
    clearInterval(this.timer);
  }

  private storeAll(): void {
    const shownAt = performance.now() - this.ms;
    for (const { read, past } of this.followed.values()) {
      try {
        past.push(sampleOf(read));
      } catch {
        // A disconnected account can't be read, so keep showing its last data.
      }
      while (past[1] && past[1].at <= shownAt) past.shift();
    }
  }
}

/** Copies the data, because the simulated accounts change theirs in place. */
const sampleOf = (read: () => unknown): Sample => ({ at: performance.now(), value: structuredClone(read()) });
