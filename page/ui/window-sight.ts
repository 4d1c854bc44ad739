import { useSyncExternalStore } from "react";

let isSeen = true;
const listeners = new Set<() => void>();

/**
 * Call when the main process reports that the window has become visible or hidden. The page can't find this out itself:
 * `document.hidden` is never true, because the window is created with `backgroundThrottling: false`.
 */
export function setWindowSeen(seen: boolean): void {
  if (seen === isSeen) return;
  isSeen = seen;
  for (const listener of [...listeners]) listener();
}

export const isWindowSeen = (): boolean => isSeen;

export function onWindowSight(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export const useWindowSeen = (): boolean => useSyncExternalStore(onWindowSight, isWindowSeen);
