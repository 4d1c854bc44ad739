import { type RefObject, useEffect } from "react";
import { type Box, boxesMeet } from "./box";

/**
 * Give this attribute to every button that can cost money: `guardPresses` then checks presses more strictly, and
 * messages don't cover the button. If another button with the same label can take its place, write `data-money={id}`
 * instead, with the id of what the button acts on. Otherwise, `guardPresses` would take both for the same button.
 */
export const MONEY = { "data-money": "" };

/**
 * Give this attribute to a `MONEY` button while the button itself asks a question, such as "Close?". Normally,
 * `guardPresses` ignores all clicks of a quick series except the first. With this attribute, `guardPresses` ignores
 * clicks only until the user has had time to read the question, so that whoever keeps clicking answers it.
 */
export const ASKS = { "data-asks": "" };

/** Give this attribute to the messages of a panel, so that the messages over the page don't cover it. */
export const PANEL_MESSAGE = { "data-panel-message": "" };

const GAP = 8;
const LOOK_MS = 500;

/**
 * In the search for the nearest free place, a px upwards counts as three px to the right. So places at the bottom are
 * preferred, and the charts above them stay visible.
 */
const UP_IS_FAR = 3;

/**
 * Returns the place nearest to the lower left corner of `room` where a box of this size overlaps none of the boxes in
 * `taken`. If there is none, returns the corner.
 */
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

/**
 * Moves a floating element if it covers a button that can cost money, a tab or a panel's message. Otherwise, the
 * element stays in its place.
 */
export function useFreePlace(ref: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const element = ref.current;
    if (!element) return;
    let timer: ReturnType<typeof setInterval> | undefined;
    const look = () => {
      // Don't move the element while the pointer or the keyboard focus is on one of its buttons.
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

/**
 * Returns the areas that `element` must not cover:
 *
 * - each button that can cost money, and the text beside the button, which says what the button acts on;
 * - the tabs, because a tab can lead to such a button;
 * - the messages in panels.
 */
function boxesToKeepFree(element: HTMLElement): Box[] {
  const others = document.querySelectorAll("[role=tab], [data-panel-message]");
  const groups = [...document.querySelectorAll<HTMLElement>("[data-money]")]
    .filter((each) => !element.contains(each))
    .map((each) => (each instanceof HTMLButtonElement ? (each.closest("tr") ?? each.parentElement ?? each) : each));
  return [...new Set([...groups, ...others])]
    .map((group) => group.getBoundingClientRect())
    .filter(({ width }) => width > 0);
}
