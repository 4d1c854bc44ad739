/** Calls a function and ignores its errors, for example on a chart that has already been removed. */
export function quietly<T>(call: () => T): T | undefined {
  try {
    return call();
  } catch {
    return undefined;
  }
}
