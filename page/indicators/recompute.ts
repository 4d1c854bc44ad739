import { quietly } from "../state/quietly";

const listeners = new Set<() => void>();

/** Calls `listener` when an indicator has loaded data in the background. Returns a function that unsubscribes. */
export function subscribeIndicatorRecompute(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** Tells all charts to calculate their indicators again. An error in one chart doesn't stop the others. */
export function notifyIndicatorRecompute(): void {
  for (const listener of listeners) quietly(listener);
}
