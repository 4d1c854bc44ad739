type Callback = (...args: unknown[]) => void;

const waiting = new Map<unknown, { due: number; run(): void }>();

/** Keeps a list of this process's timers, so that a test need not wait for the long ones. */
export function listTimers(): void {
  const { clearTimeout } = globalThis;
  const clear = (timer: NodeJS.Timeout) => {
    waiting.delete(timer);
    clearTimeout(timer);
  };
  const listed = (start: typeof setTimeout | typeof setInterval, repeats: boolean) => {
    const startListed = (callback: Callback, ms = 0, ...args: unknown[]) => {
      const run = () => {
        if (repeats) entry.due = Date.now() + ms;
        else clear(timer);
        callback(...args);
      };
      const entry = { due: Date.now() + ms, run };
      const timer = start(run, ms);
      waiting.set(timer, entry);
      return timer;
    };
    // Node's own promise form of it is such a property.
    return Object.defineProperties(startListed, Object.getOwnPropertyDescriptors(start));
  };
  Object.assign(globalThis, {
    setTimeout: listed(setTimeout, false),
    setInterval: listed(setInterval, true),
    clearTimeout: clear,
    clearInterval: clear,
  });
}

/** Runs every timer that the process's clock, set forward, has passed; each once, the earliest first. */
export function runDueTimers(): void {
  const due = [...waiting].filter(([, entry]) => entry.due <= Date.now()).sort(([, a], [, b]) => a.due - b.due);
  for (const [timer, entry] of due) if (waiting.has(timer)) entry.run();
}
