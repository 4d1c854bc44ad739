import { wait } from "./wait";
import { steadyNow } from "./when";

/*
 * The bridge program answers one request after the other, and a long answer blocks the page for a moment. So requests
 * for data that isn't shown yet wait until the visible data has arrived.
 */

/**
 * Requests that aren't urgent are sent this long after the answer to an urgent request, because another urgent request
 * often follows.
 */
const PAUSE_MS = 150;
/** The longest time that a request waits for others, because a MetaTrader program that hangs would block them all. */
const PATIENCE_MS = 3000;

const shown = new Set<Promise<unknown>>();
let last: Promise<unknown> = Promise.resolve();

/** Registers a request whose answer the screen needs now, so that the requests of `inTurn` wait for this answer. */
export function atOnce<T>(answer: Promise<T>): Promise<T> {
  const end = () => void shown.delete(answer);
  shown.add(answer);
  answer.then(end, end);
  return answer;
}

/** Sends a request that isn't urgent. Such requests run one at a time, and wait for those passed to `atOnce`. */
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
    // After this time, assume that the remaining requests hang, and stop waiting for them.
    if (steadyNow() - begunAt > PATIENCE_MS) shown.clear();
  }
}
