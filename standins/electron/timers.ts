type Callback = (...args: unknown[]) => void;

const waiting = new Map<unknown, { due: number; run(): void }>();

/** Records all timers of this process, so that tests can run long ones without waiting. */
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
    // Copy the original function's properties, because Node stores the promise version of a timer function there.
    return Object.defineProperties(startListed, Object.getOwnPropertyDescriptors(start));
  };
  Object.assign(globalThis, {
    setTimeout: listed(setTimeout, false),
    setInterval: listed(setInterval, true),
    clearTimeout: clear,
    clearInterval: clear,
  });
}

/**
 * Runs each timer that is due by the process's clock, the earliest first. Call after a test has set the clock forward.
 */
export function runDueTimers(): void {
  const due = [...waiting].filter(([, entry]) => entry.due <= Date.now()).sort(([, a], [, b]) => a.due - b.due);
  for (const [timer, entry] of due) if (waiting.has(timer)) entry.run();
}
