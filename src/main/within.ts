import { startLimit } from "../page-api/limit";

/** What the promise gives, or nothing once the time is up. */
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
