import { type RefObject, useEffect } from "react";
import { type Box, boxesMeet } from "./box";

/**
 * Give this attribute to every button that can cost money: the press guard is stricter with such a button, and messages
 * don't cover it. If another button with the same name can take the button's place, write `data-money={id}` instead, with
 * the id of what the button acts on.
 */
export const MONEY = { "data-money": "" };

/**
 * Give this attribute to a `MONEY` button while the button itself asks a question, such as "Close?", that the next press
 * answers. The press guard then refuses only the second click of a double click, and takes the click after it.
 */
export const ASKS = { "data-asks": "" };

const GAP = 8;
const LOOK_MS = 500;

/** Up there the charts begin. */
const UP_IS_FAR = 3;

/** Where a box of this size touches none of the others, as near to the lower left corner of the room as can be. */
export function nearestFreePlace(width: number, height: number, room: Box, taken: readonly Box[]): Box {
  const boxAt = (left: number, bottom: number): Box => ({ left, right: left + width, top: bottom - height, bottom });
  const isFree = (box: Box) =>
    box.right <= room.right && box.top >= room.top && !taken.some((other) => boxesMeet(box, other));
  const lefts = [room.left, ...taken.map(({ right }) => right + GAP)].filter((left) => left >= room.left);
  const bottoms = [room.bottom, ...taken.map(({ top }) => top - GAP)].filter((bottom) => bottom <= room.bottom);
  const way = ({ left, bottom }: Box) => left - room.left + UP_IS_FAR * (room.bottom - bottom);
  let nearest: Box | undefined;
  for (const left of lefts)
    for (const bottom of bottoms) {
      const box = boxAt(left, bottom);
      if ((!nearest || way(box) < way(nearest)) && isFree(box)) nearest = box;
    }
  return nearest ?? boxAt(room.left, room.bottom);
}

/** Keeps an element that floats at the window's foot off all that trades, and otherwise where it is. */
export function useFreePlace(ref: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const element = ref.current;
    if (!element) return;
    let timer: ReturnType<typeof setInterval> | undefined;
    const look = () => {
      // Its own buttons must not slip away from under the pointer.
      if (!element.querySelector("button:hover, :focus-visible")) moveOff(element);
    };
    const observer = new ResizeObserver(() => {
      clearInterval(timer);
      timer = undefined;
      if (element.offsetHeight === 0) return element.removeAttribute("style");
      moveOff(element);
      timer = setInterval(look, LOOK_MS);
    });
    observer.observe(element);
    return () => {
      observer.disconnect();
      clearInterval(timer);
    };
  }, [ref]);
}

function moveOff(element: HTMLElement): void {
  const { left, right, top, bottom, width, height } = element.getBoundingClientRect();
  const taken = boxesToKeepFree(element);
  if (!taken.some((other) => boxesMeet({ left, right, top, bottom }, other))) return;
  element.removeAttribute("style");
  const corner = element.getBoundingClientRect();
  const room = { left: corner.left, right: innerWidth - corner.left, top: 0, bottom: corner.bottom };
  const place = nearestFreePlace(width, height, room, taken);
  element.style.left = `${place.left}px`;
  element.style.bottom = `${innerHeight - place.bottom}px`;
}

/** A button with what stands beside it: that says which position or order it is for. And the tabs, which lead to others. */
function boxesToKeepFree(element: HTMLElement): Box[] {
  const tabs = document.querySelectorAll("[role=tab]");
  const groups = [...document.querySelectorAll<HTMLElement>("[data-money]")]
    .filter((each) => !element.contains(each))
    .map((each) => (each instanceof HTMLButtonElement ? (each.closest("tr") ?? each.parentElement ?? each) : each));
  return [...new Set([...groups, ...tabs])]
    .map((group) => group.getBoundingClientRect())
    .filter(({ width }) => width > 0);
}
