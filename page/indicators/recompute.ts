import { quietly } from "../state/quietly";

const listeners = new Set<() => void>();

/** Hears when data that an indicator loads by itself have come. Answers what ends it. */
export function subscribeIndicatorRecompute(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/** One chart that fails must not keep the others waiting. */
export function notifyIndicatorRecompute(): void {
  for (const listener of listeners) quietly(listener);
}
