/** What the two clocks may drift apart between two looks without the computer having slept. */
const DRIFT_MS = 1000;

let slept = 0;
let ahead = Date.now() - performance.now();

/**
 * Milliseconds that measure how old something is. They never run backwards: a computer clock that is set back must not
 * keep old figures young. They go on through the computer's sleep, which `performance.now()` may leave out.
 */
export function steadyNow(): number {
  const running = performance.now();
  const now = Date.now() - running;
  if (now - ahead > DRIFT_MS) slept += now - ahead;
  ahead = now;
  return running + slept;
}

/** A moment that the computer's clock stamped. Whatever it stamped before it was set back counts as long ago. */
export const steadyTimeOf = (stamp: number): number => steadyNow() - Math.abs(Date.now() - stamp);

/** What the computer's clock says today of a moment of `steadyNow`. */
export const clockStampOf = (moment: number): number => Date.now() - (steadyNow() - moment);
