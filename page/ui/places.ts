import { type RefObject, useEffect, useSyncExternalStore } from "react";
import { boxesMeet } from "./box";
import { isWindowSeen, onWindowSight } from "./window-sight";

/** How much of an element the user sees. */
type Sight = "nothing" | "a part" | "all";

/** The parts of the page that show messages of their own or rest while nobody sees them, by what looks at each anew. */
const sights = new Map<() => void, { place: string; sight: Sight }>();
const listeners = new Set<() => void>();

/**
 * Keeps track of whether a place is on the screen, from an element that fills it. A view in a hidden tab is still
 * mounted, as is one behind another window, and nobody sees what it says.
 */
export function watchPlace(place: string, element: Element): () => void {
  const watched: { place: string; sight: Sight } = { place, sight: "nothing" };
  let isInView = element.isConnected;
  const look = () => {
    const sight = isInView ? sightOf(element) : "nothing";
    if (sight === watched.sight) return;
    watched.sight = sight;
    tellListeners();
  };
  sights.set(look, watched);
  look();
  const observer = new IntersectionObserver((entries) => {
    isInView = entries.at(-1)?.isIntersecting ?? false;
    look();
  });
  observer.observe(element);
  return () => {
    observer.disconnect();
    isInView = false;
    look();
    sights.delete(look);
  };
}

/** A free window carries it, and its place in the stack as its `z-index`. Whoever moves one calls `lookAtPlaces`. */
export const FREE_WINDOW = { "data-free-window": "" };

export function lookAtPlaces(): void {
  for (const look of [...sights.keys()]) look();
}

/** What the windows in front of its own leave of it. */
function sightOf(element: Element): Sight {
  const own = element.closest<HTMLElement>("[data-free-window]");
  if (!own) return "all";
  const place = element.getBoundingClientRect();
  const over = [...document.querySelectorAll<HTMLElement>("[data-free-window]")]
    .filter((other) => Number(other.style.zIndex) > Number(own.style.zIndex))
    .map((other) => other.getBoundingClientRect())
    .filter((other) => boxesMeet(other, place));
  const isHidden = over.some(
    ({ left, right, top, bottom }) =>
      left <= place.left && right >= place.right && top <= place.top && bottom >= place.bottom,
  );
  if (isHidden) return "nothing";
  return over.length > 0 ? "a part" : "all";
}

const isSeen = (place: string, isEnough: (sight: Sight) => boolean) =>
  [...sights.values()].some((watched) => watched.place === place && isEnough(watched.sight));

const isWhole = (place: string) => isSeen(place, (sight) => sight === "all");

/** Whether all of it is seen: a message in a half-covered view may be missed. */
export const isPlaceShown = (place: string): boolean => isWhole(place) && isWindowSeen();

const tellListeners = () => {
  for (const listener of [...listeners]) listener();
};
onWindowSight(tellListeners);

export function onPlacesChange(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export const usePlaceShown = (place: string): boolean => useSyncExternalStore(onPlacesChange, () => isWhole(place));

/** Whether anything of it is seen: as long as it is, what it shows must be kept true. */
export const usePlaceInSight = (place: string): boolean =>
  useSyncExternalStore(onPlacesChange, () => isSeen(place, (sight) => sight !== "nothing"));

/** The view fills this place. */
export function usePlace(place: string, ref: RefObject<Element | null>): void {
  useEffect(() => (ref.current ? watchPlace(place, ref.current) : undefined), [place, ref]);
}
