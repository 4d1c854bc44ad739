import type { Clock } from "./types";

export interface WorldClock extends Clock {
  /** Ends all that repeats. */
  end(): void;
}

/** World time runs from the real clock, so that it never drifts from timers at speed 1. */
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

    /** Also called after a jump of the clock: a jump past the due time calls back once, however far it went. */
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
