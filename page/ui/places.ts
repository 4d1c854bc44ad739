import { type RefObject, useEffect, useSyncExternalStore } from "react";
import { boxesMeet } from "./box";
import { isWindowSeen, onWindowSight } from "./window-sight";

/** How much of an element is visible in the window. */
type Sight = "nothing" | "a part" | "all";

/**
 * How much is visible of each part of the page that `watchPlace` watches. Each key is a function that checks its part
 * again.
 */
const sights = new Map<() => void, { place: string; sight: Sight }>();
const listeners = new Set<() => void>();

/**
 * Watches whether the user can see a part of the page, usually a panel. A mounted panel can still be in a hidden tab or
 * behind a floating window. `place` is the id of this part, and `element` fills it. Returns a function that ends the
 * watching.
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

/**
 * Give this attribute to every floating window, and set the `z-index` in the window's `style`. `sightOf` needs both to
 * find out which parts of the page the window covers.
 */
export const FREE_WINDOW = { "data-free-window": "" };

/**
 * Checks again which panels and other watched parts of the page are visible. Call after a floating window was moved,
 * resized, opened or closed.
 */
export function lookAtPlaces(): void {
  for (const look of [...sights.keys()]) look();
}

/**
 * Returns how much of the element is visible. Other floating windows can cover a floating window, and the user can move
 * a part of it beyond the edge of the workspace.
 */
function sightOf(element: Element): Sight {
  const own = windowOf(element);
  if (!own) return "all";
  const place = element.getBoundingClientRect();
  const over = windowsOver(element);
  const isHidden = over.some(
    ({ left, right, top, bottom }) =>
      left <= place.left && right >= place.right && top <= place.top && bottom >= place.bottom,
  );
  if (isHidden) return "nothing";
  return over.length > 0 || isCutOff(own) ? "a part" : "all";
}

const windowOf = (element: Element) => element.closest<HTMLElement>("[data-free-window]");

/** Returns the rectangle of each floating window that covers the element partly or completely. */
function windowsOver(element: Element): DOMRect[] {
  const own = windowOf(element);
  if (!own) return [];
  const place = element.getBoundingClientRect();
  return [...document.querySelectorAll<HTMLElement>("[data-free-window]")]
    .filter((other) => Number(other.style.zIndex) > Number(own.style.zIndex))
    .map((other) => other.getBoundingClientRect())
    .filter((other) => boxesMeet(other, place));
}

/** Buttons have an empty edge of this width in px. If another window covers only this edge, the text can be read. */
const BUTTON_EDGE = 4;

/** Returns true if another floating window covers more of the button than its empty edge. */
export function isPartlyCovered(button: Element): boolean {
  const { x, y, width, height } = button.getBoundingClientRect();
  const inside = new DOMRect(x + BUTTON_EDGE, y + BUTTON_EDGE, width - 2 * BUTTON_EDGE, height - 2 * BUTTON_EDGE);
  return windowsOver(button).some((other) => boxesMeet(other, inside));
}

/** Panels have a margin of this width in px. So nothing is hidden if a window is beyond the edge by no more than this. */
const MARGIN = 8;

/** Returns true if the edge of the workspace, the parent element of all floating windows, cuts off this window. */
function isCutOff(free: Element): boolean {
  const { left, right, bottom } = free.getBoundingClientRect();
  const edge = free.parentElement?.getBoundingClientRect();
  return edge !== undefined && Math.max(edge.left - left, right - edge.right, bottom - edge.bottom) > MARGIN;
}

const isSeen = (place: string, isEnough: (sight: Sight) => boolean) =>
  [...sights.values()].some((watched) => watched.place === place && isEnough(watched.sight));

const isWhole = (place: string) => isSeen(place, (sight) => sight === "all");

/**
 * Returns true if the part `place` of the page is completely visible. In a partly covered part, the user could miss a
 * message.
 */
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

/** Returns true if the part `place` of the page is at least partly visible. */
export const isPlaceInSight = (place: string): boolean => isSeen(place, (sight) => sight !== "nothing");

/** Returns true if the part `place` of the page is at least partly visible and must be kept up to date. */
export const usePlaceInSight = (place: string): boolean =>
  useSyncExternalStore(onPlacesChange, () => isPlaceInSight(place));

/** Tracks whether the part `place` of the page is visible, until the component unmounts. `ref` is its element. */
export function usePlace(place: string, ref: RefObject<Element | null>): void {
  useEffect(() => (ref.current ? watchPlace(place, ref.current) : undefined), [place, ref]);
}
