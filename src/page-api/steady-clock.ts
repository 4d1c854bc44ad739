/** If `Date.now()` advances this much more than `performance.now()` between two calls, the computer was asleep. */
const DRIFT_MS = 1000;

let slept = 0;
let ahead = Date.now() - performance.now();

/**
 * Returns a time in ms for measuring age. This time never runs backwards: otherwise, old data would look new after the
 * computer's clock was set back. It includes the computer's sleep, which `performance.now()` may leave out.
 */
export function steadyNow(): number {
  const running = performance.now();
  const now = Date.now() - running;
  if (now - ahead > DRIFT_MS) slept += now - ahead;
  ahead = now;
  return running + slept;
}

/**
 * Converts a `Date.now()` time to a `steadyNow` time. If the time is in the future, the computer's clock was set back
 * since, so the time counts as old.
 */
export const steadyTimeOf = (stamp: number): number => steadyNow() - Math.abs(Date.now() - stamp);

/** Converts a `steadyNow` time to a `Date.now()` time, by the computer's current clock. */
export const clockStampOf = (moment: number): number => Date.now() - (steadyNow() - moment);
