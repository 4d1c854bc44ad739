import { wait } from "./wait";
import { steadyNow } from "./when";

/*
 * The bridge answers one question after the other, and the page takes in a long answer in one piece. So what nobody looks at
 * yet waits for what stands on the screen.
 */

/** What the screen shows next: the answer to one question often leads to another one. */
const PAUSE_MS = 150;
/** A MetaTrader that hangs keeps the others waiting no longer. */
const PATIENCE_MS = 3000;

const shown = new Set<Promise<unknown>>();
let last: Promise<unknown> = Promise.resolve();

/** For what is on its way to the screen. */
export function atOnce<T>(answer: Promise<T>): Promise<T> {
  const end = () => void shown.delete(answer);
  shown.add(answer);
  answer.then(end, end);
  return answer;
}

/** For all else: one question at a time, and none while something is on its way to the screen. */
export function inTurn<T>(ask: () => Promise<T>): Promise<T> {
  const answer = last.then(untilShown).then(ask);
  last = Promise.race([answer.catch(() => {}), last.then(() => wait(PATIENCE_MS))]);
  return answer;
}

async function untilShown(): Promise<void> {
  const begunAt = steadyNow();
  while (shown.size > 0) {
    await Promise.race([Promise.allSettled(shown), wait(PATIENCE_MS)]);
    await wait(PAUSE_MS);
    // What hangs keeps the next ones waiting no longer.
    if (steadyNow() - begunAt > PATIENCE_MS) shown.clear();
  }
}
