import type { Clock } from "./types";

export interface WorldClock extends Clock {
  /** Stops all timers that were started with `every`. */
  end(): void;
}

/**
 * Creates the clock of the simulated servers and accounts. It begins at `start` (default: now), and runs as fast as the
 * computer's clock until `speed` is called.
 */
export function createClock(start?: number): WorldClock {
  let base = start ?? Date.now();
  let since = Date.now();
  let factor = 1;
  const repeats = new Set<Repeat>();

  const now = () => base + (Date.now() - since) * factor;
  const rebase = (ms: number) => {
    base = ms;
    since = Date.now();
    for (const repeat of repeats) repeat.arm();
  };

  class Repeat {
    private timer: NodeJS.Timeout | undefined;
    private last = now();

    constructor(
      private readonly ms: number,
      private readonly callback: () => void,
    ) {
      this.arm();
    }

    /** Starts the timer again, also after a jump of the clock. A jump over many intervals causes only one call. */
    arm() {
      clearTimeout(this.timer);
      this.last = Math.min(this.last, now());
      if (factor === 0 && now() < this.last + this.ms) return;
      const wait = Math.max(0, this.last + this.ms - now()) / (factor || 1);
      this.timer = setTimeout(() => this.fire(), wait).unref();
    }

    private fire() {
      const due = this.last + this.ms;
      this.last = now() - due > this.ms ? now() : due;
      this.callback();
      if (repeats.has(this)) this.arm();
    }

    stop() {
      clearTimeout(this.timer);
    }
  }

  return {
    now: () => Math.floor(now()),
    set: rebase,
    speed(next) {
      const time = now();
      factor = next;
      rebase(time);
    },
    every(ms, callback) {
      const repeat = new Repeat(ms, callback);
      repeats.add(repeat);
      return () => {
        repeats.delete(repeat);
        repeat.stop();
      };
    },
    end() {
      for (const repeat of repeats) repeat.stop();
      repeats.clear();
    },
  };
}
