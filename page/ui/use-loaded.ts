import { useEffect, useState } from "react";

/** The loaded contents, by their `load` function. Other components with the same `load` get the content at once. */
const loadedContents = new WeakMap<() => Promise<unknown>, unknown>();

/**
 * Returns the content that `load` has loaded. Returns undefined while the content is loading, and without a `load`. If
 * loading fails, throws the error to the error boundary around the component. When the boundary renders the component
 * again, the content is loaded again. `Suspense` isn't used, because it can delay loaded content by another 300 ms.
 */
export function useLoaded<T>(load: (() => Promise<T>) | undefined): T | undefined {
  const [arrival, setArrival] = useState<{ failure?: unknown }>({});
  const isMissing = load !== undefined && !loadedContents.has(load);
  useEffect(() => {
    // Use `isMissing` as it was at the rendering, and don't check again: if another component has loaded the content
    // since then, this component must still render again to show the content.
    if (!load || !isMissing) return;
    let shown = true;
    const show = (result: typeof arrival) => shown && setArrival(result);
    load().then(
      (content) => {
        loadedContents.set(load, content);
        show({});
      },
      (failure) => show({ failure }),
    );
    return () => {
      shown = false;
    };
  }, [load, isMissing]);
  if ("failure" in arrival) throw arrival.failure;
  return load && (loadedContents.get(load) as T | undefined);
}
