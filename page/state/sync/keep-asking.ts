const FIRST_WAIT_MS = 5_000;
const LONGEST_WAIT_MS = 5 * 60_000;

/** Repeats a request with growing waits until it succeeds once. Answers how to give up; a late answer is dropped then. */
export function keepAsking<T>(ask: () => Promise<T>, onAnswer: (answer: T) => void): () => void {
  let ended = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const attempt = async (wait: number) => {
    let answer: T;
    try {
      answer = await ask();
    } catch {
      if (!ended) timer = setTimeout(() => void attempt(Math.min(wait * 2, LONGEST_WAIT_MS)), wait);
      return;
    }
    if (!ended) onAnswer(answer);
  };
  void attempt(FIRST_WAIT_MS);
  return () => {
    ended = true;
    clearTimeout(timer);
  };
}
