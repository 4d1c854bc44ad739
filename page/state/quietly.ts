/** For calls that may fail without harm, as into a chart or a host that is already gone. */
export function quietly<T>(call: () => T): T | undefined {
  try {
    return call();
  } catch {
    return undefined;
  }
}
