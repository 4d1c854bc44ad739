/** If a timer fires more than this time too late, the computer was probably asleep. */
const LATE_MS = 2_000;

/**
 * Calls `onOver` after `ms`. Returns a function that cancels the call. If the computer was asleep, the time starts
 * again after the wake-up, because otherwise the limit would end before any answer can arrive.
 */
export function startLimit(ms: number, onOver: () => void): () => void {
  let timer: ReturnType<typeof setTimeout>;
  const begin = () => {
    const due = performance.now() + ms;
    timer = setTimeout(() => (performance.now() - due > LATE_MS ? begin() : onOver()), ms);
  };
  begin();
  return () => clearTimeout(timer);
}
