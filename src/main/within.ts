import { startLimit } from "../page-api/limit";

/** Returns the result of the promise, or undefined if the promise takes longer than the limit. */
export async function within<T>(limitMs: number, answer: Promise<T>): Promise<T | undefined> {
  let endLimit = () => {};
  const limit = new Promise<undefined>((resolve) => {
    endLimit = startLimit(limitMs, () => resolve(undefined));
  });
  try {
    return await Promise.race([answer, limit]);
  } finally {
    endLimit();
  }
}
