import { useSyncExternalStore } from "react";

let isSeen = true;
const listeners = new Set<() => void>();

/** Only the host knows: the page goes on at full speed in the tray, and so `document.hidden` is never true. */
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
