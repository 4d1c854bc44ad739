/**
 * Bitget answers at most 20 price requests a second. Half of them are left for trading, whose requests never wait here.
 */
export const PRICES_AT_ONCE = 10;
const PAUSE_MS = 1000;

let running = 0;
const waiting: (() => void)[] = [];

/**
 * Sends a request for a price that isn't needed for trading. At most `PRICES_AT_ONCE` such requests run at the same
 * time, and the next one starts a second after an answer. So there are never more than `PRICES_AT_ONCE` in a second.
 */
export async function askInTurn<T>(ask: () => Promise<T>): Promise<T> {
  if (running < PRICES_AT_ONCE) running += 1;
  else await new Promise<void>((start) => waiting.push(start));
  try {
    return await ask();
  } finally {
    setTimeout(startNext, PAUSE_MS);
  }
}

function startNext(): void {
  const start = waiting.shift();
  if (start) start();
  else running -= 1;
}
