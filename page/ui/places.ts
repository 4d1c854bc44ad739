import { type RefObject, useEffect, useSyncExternalStore } from "react";

/** The parts of the page that show messages of their own, and how often each is on the screen now. */
const shown = new Map<string, number>();
const listeners = new Set<() => void>();

/** Asks the watched elements anew whether a window lies over them. */
const looks = new Set<() => void>();

/**
 * Keeps track of whether a place is on the screen, from an element that fills it. A view in a hidden tab is still
 * mounted, as is one behind another window, and nobody sees what it says.
 */
export function watchPlace(place: string, element: Element): () => void {
  let isShown = false;
  let isInView = element.isConnected;
  const set = (next: boolean) => {
    if (next === isShown) return;
    isShown = next;
    const count = (shown.get(place) ?? 0) + (next ? 1 : -1);
    if (count > 0) shown.set(place, count);
    else shown.delete(place);
    for (const listener of [...listeners]) listener();
  };
  const look = () => set(isInView && !isCovered(element));
  look();
  looks.add(look);
  const observer = new IntersectionObserver((entries) => {
    isInView = entries.at(-1)?.isIntersecting ?? false;
    look();
  });
  observer.observe(element);
  return () => {
    observer.disconnect();
    looks.delete(look);
    set(false);
  };
}

/** A free window carries it, and its place in the stack as its `z-index`. Whoever moves one calls `lookAtPlaces`. */
export const FREE_WINDOW = { "data-free-window": "" };

export function lookAtPlaces(): void {
  for (const look of [...looks]) look();
}

/** Whether a window in front of its own lies over a part of it. */
function isCovered(element: Element): boolean {
  const own = element.closest<HTMLElement>("[data-free-window]");
  if (!own) return false;
  const place = element.getBoundingClientRect();
  return [...document.querySelectorAll<HTMLElement>("[data-free-window]")].some((other) => {
    if (Number(other.style.zIndex) <= Number(own.style.zIndex)) return false;
    const { left, right, top, bottom } = other.getBoundingClientRect();
    return left < place.right && right > place.left && top < place.bottom && bottom > place.top;
  });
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
