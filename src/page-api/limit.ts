/** So late is no timer of a computer that is awake. */
const LATE_MS = 2_000;

/**
 * Calls back once a wait has taken too long, and gives back the function that ends it. On Windows and macOS timers count
 * the computer's sleep: at the wake-up they are over at once, before whoever is waited for could say a word. So a limit
 * that comes seconds late begins anew.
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
