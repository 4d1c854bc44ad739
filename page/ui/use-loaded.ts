import { useEffect, useState } from "react";

/** What has arrived once is there at once for everybody. */
const arrived = new WeakMap<() => Promise<unknown>, unknown>();

/**
 * What `load` brings; nothing while it is on its way, or without a `load`. Suspense would do the same and then hold the
 * content back for 300 ms more. A failure is thrown, so that the net around the caller can have it loaded again.
 */
export function useLoaded<T>(load: (() => Promise<T>) | undefined): T | undefined {
  const [arrival, setArrival] = useState<{ failure?: unknown }>({});
  const isMissing = load !== undefined && !arrived.has(load);
  useEffect(() => {
    // By now it may be there for another caller: this one must still be told.
    if (!load || !isMissing) return;
    let shown = true;
    const show = (result: typeof arrival) => shown && setArrival(result);
    load().then(
      (content) => {
        arrived.set(load, content);
        show({});
      },
      (failure) => show({ failure }),
    );
    return () => {
      shown = false;
    };
  }, [load, isMissing]);
  if ("failure" in arrival) throw arrival.failure;
  return load && (arrived.get(load) as T | undefined);
}
