import { MoneyPlaces } from "./money-places";
import { isTextEntry } from "./text-entry";
import { sayAt } from "./tooltip-layer";

/** Reaction time: nobody can stop a press or read a new button in less time. */
const ON_ITS_WAY_MS = 300;

/** How long the page may still move after the user turned the wheel or dragged. */
const COMES_TO_REST_MS = 150;

/** Smaller pointer movements don't count, because a resting hand trembles. */
const TREMBLE_PX = 3;

const BUTTONS =
  "button, a[href], label, [role=menuitem], [role=menuitemcheckbox], [role=tab], [role=option], [data-money]";

/**
 * Refuses a mouse press if the button has moved under the resting pointer by itself, because the user wanted to press
 * what was there before. The user sees the text of `why` at the button and can press again.
 *
 * - An ordinary button refuses presses only for a moment after it moved.
 * - A button that can cost money refuses the first press after it moved, however long ago that was. The second click of
 *   a double click has no effect on such a button.
 * - If the button moved because of the user's own action, only a press within the reaction time is refused.
 * - A touch is refused only on a button that can cost money, and only if the buttons moved just before.
 * - A click that code triggers is never refused.
 */
export function guardPresses(why: () => string): void {
  const places = new MoneyPlaces(ON_ITS_WAY_MS);
  const hand = { x: -1, y: -1 };
  /** The button that the user pointed at. */
  let meant: Element | null = null;
  /** The button that is under the pointer now. Differs from `meant` if a button moved there by itself. */
  let under: Element | null = null;
  let cameAt = 0;
  /** The earliest time at which the user can have read the button under the pointer. */
  let readAt = 0;
  /** The id of the pointer whose press was refused. The click that follows is dropped, too. */
  let dropped: number | null = null;
  /** The button that was clicked last, and the time of the click. */
  let first: Element | null = null;
  let firstAt = 0;

  const mean = (button: Element | null, read = 0) => {
    meant = under = button;
    readAt = read;
  };
  /** Returns true if both elements are the same button, even if the page removed the button and drew it again. */
  const isSame = (former: Element | null, button: Element) =>
    former !== null &&
    (button.contains(former) ||
      (isMoney(button) && places.isAfter(former, button) && deedOf(former) === deedOf(button)));
  const buttonAtHand = () => buttonAt(document.elementFromPoint(hand.x, hand.y));

  /** Set while the page moves because of the user's own action, such as a click or scrolling. */
  let settling: ReturnType<typeof setTimeout> | undefined;
  let toReadMs = 0;
  const bring = (restsAfterMs: number, toRead: number) => {
    clearTimeout(settling);
    settling = setTimeout(settle, restsAfterMs);
    toReadMs = toRead;
  };
  const settle = () => {
    if (settling === undefined) return;
    clearTimeout(settling);
    settling = undefined;
    places.settle();
    const button = buttonAtHand();
    if (button !== under) mean(button, performance.now() + toReadMs);
  };

  const look = ({ pointerType, clientX: x, clientY: y, target, timeStamp, buttons }: PointerEvent) => {
    if (pointerType !== "mouse") return;
    const button = buttonAt(target);
    const isOnTheWay = Math.hypot(x - hand.x, y - hand.y) > TREMBLE_PX;
    if (isOnTheWay && buttons > 0) bring(COMES_TO_REST_MS, 0);
    // The user moved the pointer, either a clear distance or just across the edge of a button.
    if (isOnTheWay || (button !== under && button !== buttonAtHand())) {
      Object.assign(hand, { x, y });
      mean(button);
    } else if (button !== under && settling !== undefined) mean(button, timeStamp + toReadMs);
    else if (button !== under) {
      under = button;
      cameAt = timeStamp;
    }
  };

  const refuse = (event: MouseEvent, button: Element) => {
    drop(event);
    if (button !== meant || event.timeStamp >= readAt) mean(button, event.timeStamp + ON_ITS_WAY_MS);
    places.settle();
    first = null;
    const light = { outline: "3px solid var(--c-warning)", outlineOffset: "1px" };
    button.animate?.([light, { ...light, offset: 0.7 }, { outline: "3px solid transparent" }], 1000);
    sayAt(button, why());
  };

  const press = (event: PointerEvent) => {
    dropped = null;
    if (event.button !== 0) return;
    settle();
    look(event);
    const { timeStamp: time, clientX, clientY, pointerType } = event;
    const button = buttonAt(event.target);
    if (!button || button.matches(":disabled")) return;
    const isOther = pointerType === "mouse" && !isSame(meant, button);
    if (isMoney(button)) {
      const gone = places.goneFrom(clientX, clientY, time);
      if (isOther || time < readAt || (gone && !isSame(gone, button))) dropped = event.pointerId;
    } else if (isOther && meant && time - cameAt < ON_ITS_WAY_MS) dropped = event.pointerId;
    if (dropped !== null) refuse(event, button);
    else if (pointerType === "mouse") mean(button);
  };

  const click = (event: MouseEvent) => {
    // Drop the click that belongs to the refused press. A click that code triggers has another pointer id.
    if (dropped !== null && (event as PointerEvent).pointerId === dropped) return drop(event);
    const button = buttonAt(event.target);
    const isSecond = event.detail > 1 && first !== null && button !== null;
    if (isSecond && (isMoney(button) || event.timeStamp - firstAt < ON_ITS_WAY_MS)) {
      // The first click has put another button or a question under the pointer, and the user can't have read it yet.
      if (!button.contains(first) || (isMoney(button) && nameOf(button).includes("?"))) return refuse(event, button);
      if (isMoney(button)) return drop(event);
    }
    first = button;
    firstAt = event.timeStamp;
    bring(0, ON_ITS_WAY_MS);
  };

  const key = (event: KeyboardEvent) => {
    if (event.repeat && actsOnce(event)) drop(event);
    else bring(0, ON_ITS_WAY_MS);
  };

  const listen = <E extends Event>(types: string, listener: (event: E) => void) => {
    for (const type of types.split(" "))
      window.addEventListener(type, listener as (event: Event) => void, { capture: true, passive: type === "wheel" });
  };
  listen("pointerover pointermove", look);
  listen("pointerdown", press);
  listen("mousedown mouseup dblclick", (event) => dropped !== null && drop(event));
  listen("click", click);
  listen("keydown", key);
  listen("wheel", () => bring(COMES_TO_REST_MS, 0));
  listen("scroll", () => settling !== undefined && bring(COMES_TO_REST_MS, toReadMs));
}

const buttonAt = (target: EventTarget | null) => (target instanceof Element ? target.closest(BUTTONS) : null);
const isMoney = (button: Element) => button.closest("[data-money]") !== null;
const nameOf = (button: Element) => button.getAttribute("aria-label") ?? button.textContent;

/** Returns a text that identifies the button's action. Leaves out prices in the label, because they change. */
function deedOf(button: Element): string {
  const whose = button.closest("[data-money]")?.getAttribute("data-money");
  const owner = button.closest("tr, [data-price-line]");
  const [name] = nameOf(button).split(/[\d—]/);
  return [whose, owner?.id, owner?.getAttribute("data-price-line"), button.className, name].join();
}

/** Returns true if a key must not repeat while it is held down. Keys for editing, undo and zoom may repeat. */
function actsOnce({ key, ctrlKey, metaKey, target }: KeyboardEvent): boolean {
  if (ctrlKey || metaKey) return /^[^acvxyz=+-]$/i.test(key);
  if (key === "Enter") return !(target instanceof HTMLTextAreaElement);
  return (
    (key === "Delete" || key === "Backspace" || (key === " " && buttonAt(target) !== null)) && !isTextEntry(target)
  );
}

function drop(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}
