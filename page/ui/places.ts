import { type RefObject, useEffect, useSyncExternalStore } from "react";

/** The parts of the page that show messages of their own, and how often each is on the screen now. */
const shown = new Map<string, number>();
const listeners = new Set<() => void>();

/**
 * Keeps track of whether a place is on the screen, from an element that fills it. A view in a hidden tab is still
 * mounted, and nobody sees what it says.
 */
export function watchPlace(place: string, element: Element): () => void {
  let isShown = false;
  const set = (next: boolean) => {
    if (next === isShown) return;
    isShown = next;
    const count = (shown.get(place) ?? 0) + (next ? 1 : -1);
    if (count > 0) shown.set(place, count);
    else shown.delete(place);
    for (const listener of [...listeners]) listener();
  };
  set(element.isConnected);
  const observer = new IntersectionObserver((entries) => set(entries.at(-1)?.isIntersecting ?? false));
  observer.observe(element);
  return () => {
    observer.disconnect();
    set(false);
  };
}

export const isPlaceShown = (place: string): boolean => shown.has(place) && !document.hidden;

export function onPlacesChange(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export const usePlaceShown = (place: string): boolean => useSyncExternalStore(onPlacesChange, () => shown.has(place));

/** The view fills this place. */
export function usePlace(place: string, ref: RefObject<Element | null>): void {
  useEffect(() => (ref.current ? watchPlace(place, ref.current) : undefined), [place, ref]);
}
