import { useSyncExternalStore } from "react";

let isSeen = true;
const listeners = new Set<() => void>();

/**
 * Call when the window becomes visible or hidden. Only the main process knows this: `document.hidden` is never true,
 * because the page keeps running at full speed while the window is hidden.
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
