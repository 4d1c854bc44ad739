import { MoneyPlaces } from "./money-places";
import { isPartlyCovered } from "./places";
import { buttonAt, PointerAim, REACTION_MS, TREMBLE_PX } from "./pointer-aim";
import { isTextEntry } from "./text-entry";
import { sayAt } from "./tooltip-layer";

/**
 * If the user presses again within this time in ms after a refused press, the user can't have noticed yet that the
 * press was refused.
 */
const NOTICED_MS = 600;

/** A user who closes one row after the other can need this time in ms to notice that the rows have moved up. */
const NEXT_ROW_MS = 1000;

interface Click {
  /** The button that was hit, or else the dialog or page around that point. */
  hit: Element | null;
  /** The element that had the focus before the click took effect. */
  focused: Element | null;
  at: number;
  x: number;
  y: number;
}

/**
 * Refuses a mouse press if the button has moved under the resting pointer by itself, because the user wanted to press
 * what was there before. The user sees the text of `why` at the button and can press again.
 *
 * - An ordinary button refuses presses only for a moment after it moved.
 * - A button that can cost money refuses the first press after it moved, however long ago that was. The second click of
 *   a double click has no effect on such a button.
 * - If the button moved because of the user's own action, only a press within the reaction time is refused.
 * - If another button that can cost money was in the same place a second ago, and is now elsewhere, the press is refused,
 *   even if the pointer has just come there. So a user who closes one row after the other doesn't close the wrong row. But
 *   if the other button is disabled by now, its row is already being closed, so the user can't have meant that row.
 * - If the first click of a double click opens a text field, the second click is dropped, wherever it lands.
 * - If another window covers a part of a button that can cost money, the first press only brings the button's window to
 *   the front. The user couldn't read the whole button, and may have pressed only to see this window.
 * - After a refused press, a button that can cost money also refuses all presses that quickly follow. But if the button
 *   was only covered, or asks a question in its own place (`ASKS`), the user only needs time to read the button. After
 *   this time, the button accepts the next press, even if the user hasn't stopped pressing.
 * - A touch is refused only on a button that can cost money, and only if it was covered or the buttons moved just before.
 * - A click that code triggers is never refused.
 *
 * A mouse press doesn't give the focus to a button that can cost money. Otherwise, an accidental key press could send a
 * second order, or an order that the user has decided against by moving away before releasing the mouse button.
 */
export function guardPresses(why: (wasCovered: boolean) => string): void {
  const places = new MoneyPlaces(NEXT_ROW_MS);
  const aim = new PointerAim(places);
  /** The id of the pointer whose press was refused. The click that follows is dropped, too. */
  let refusedPointer: number | null = null;
  /** The last click that wasn't refused or dropped. */
  let lastClick: Click | null = null;
  /** The button whose press was refused because it was partly covered, until the user has had time to read it. */
  let covered: Element | null = null;

  /** Returns true if both elements are the same button, even if the page removed the button and drew it again. */
  const isSame = (former: Element | null, button: Element) =>
    former !== null &&
    (button.contains(former) ||
      (isMoney(button) && places.isAfter(former, button) && deedOf(former) === deedOf(button)));

  const isMeant = ({ pointerType, clientX, clientY, timeStamp: time }: PointerEvent, button: Element) => {
    const isAimedAt = pointerType !== "mouse" || isSame(aim.meant, button);
    if (!isMoney(button)) return isAimedAt || aim.meant === null || time - aim.cameAt >= REACTION_MS;
    const before = (ms: number) => places.replacedBy(button, clientX, clientY, time - ms);
    const moved = before(NEXT_ROW_MS);
    // Ignore the labels in charts, because they move with the price.
    if (moved instanceof HTMLButtonElement && moved.isConnected && !moved.disabled) return false;
    const replaced = before(REACTION_MS);
    return isAimedAt && time >= aim.readAt && (replaced === null || isSame(replaced, button));
  };

  const refuse = (event: MouseEvent, button: Element) => {
    drop(event);
    const { timeStamp: time } = event;
    // If the button asks a question or was covered, don't give the user new time to read the button after each refused
    // press. Otherwise, a user who keeps pressing in a crash would never close the position.
    if (!covered && (!isAsking(button) || time >= aim.readAt)) aim.pointAt(button, time + NOTICED_MS);
    places.settle();
    lastClick = null;
    const light = { outline: "3px solid var(--c-warning)", outlineOffset: "1px" };
    button.animate?.([light, { ...light, offset: 0.7 }, { outline: "3px solid transparent" }], 1000);
    // Name the button, too: the user is asked to press again, and may not have noticed that the next press would close
    // the position of another account.
    sayAt(button, [button.getAttribute("aria-label"), why(covered !== null)].filter(Boolean).join("\n"));
  };

  /**
   * Returns true for the second press of a double click whose first click has opened a text field. This press would
   * close the field or take its focus, and what the user types next would be lost.
   */
  const isAfterOpening = ({ timeStamp, clientX, clientY }: PointerEvent) =>
    lastClick !== null &&
    timeStamp - lastClick.at < REACTION_MS &&
    Math.hypot(clientX - lastClick.x, clientY - lastClick.y) <= TREMBLE_PX &&
    document.activeElement !== lastClick.focused &&
    isTextEntry(document.activeElement);

  const press = (event: PointerEvent) => {
    refusedPointer = null;
    const button = buttonAt(event.target);
    if (button !== covered || event.timeStamp >= aim.readAt) covered = null;
    if (event.button !== 0) return;
    if (isAfterOpening(event)) {
      refusedPointer = event.pointerId;
      return drop(event);
    }
    aim.settle();
    aim.follow(event);
    if (!button || button.matches(":disabled")) return;
    if (!isMeant(event, button)) {
      refusedPointer = event.pointerId;
      refuse(event, button);
    } else if (button instanceof HTMLButtonElement && isMoney(button) && isPartlyCovered(button)) {
      // Refuse only the click, because the press must reach the button's window, which then comes to the front.
      refusedPointer = event.pointerId;
      covered = button;
      aim.pointAt(button, event.timeStamp + NOTICED_MS);
    } else if (event.pointerType === "mouse") aim.pointAt(button);
  };

  const mouseDown = (event: MouseEvent) => {
    if (refusedPointer !== null) return drop(event);
    const button = buttonAt(event.target);
    if (!(button instanceof HTMLButtonElement && isMoney(button))) return;
    event.preventDefault();
    // Move the focus, because some text fields take over what the user has typed only when they lose the focus.
    button.focus({ preventScroll: true });
    button.blur();
  };

  const click = (event: MouseEvent) => {
    // Drop the click that belongs to the refused press. A click that code triggers has another pointer id.
    if (refusedPointer !== null && (event as PointerEvent).pointerId === refusedPointer)
      return covered ? refuse(event, covered) : drop(event);
    const button = buttonAt(event.target);
    const last = event.detail > 1 ? lastClick : null;
    if (last && button && buttonAt(last.hit)) {
      const verdict = judgeNextClick(last, button, event.timeStamp);
      if (verdict === "refuse") return refuse(event, button);
      if (verdict === "drop") return drop(event);
    } else if (last?.hit?.isConnected === false) {
      // The first click of a double click has closed a dialog or menu, so the second one isn't meant for what is behind
      // it, such as a table row. Also drop the event `dblclick`, which follows.
      refusedPointer = (event as PointerEvent).pointerId;
      return drop(event);
    }
    const hit = button ?? (event.target instanceof Element ? event.target.closest("body > *") : null);
    const { timeStamp: at, clientX: x, clientY: y } = event;
    lastClick = { hit, focused: document.activeElement, at, x, y };
    aim.userActs();
  };

  const key = (event: KeyboardEvent) => {
    if (event.repeat && actsOnce(event)) drop(event);
    else aim.userActs();
  };

  const listen = <E extends Event>(types: string, listener: (event: E) => void) => {
    for (const type of types.split(" "))
      window.addEventListener(type, listener as (event: Event) => void, { capture: true, passive: type === "wheel" });
  };
  listen("pointerover pointermove", (event: PointerEvent) => aim.follow(event));
  listen("pointerdown", press);
  listen("mousedown", mouseDown);
  listen("mouseup dblclick", (event) => refusedPointer !== null && drop(event));
  listen("click", click);
  // When the user has dragged a scroll bar, this is the only event that says so. There is no `pointermove` or `click`.
  listen("pointerup", ({ target }) => !buttonAt(target) && aim.userMovesPage());
  // Scrolling with a finger sends no `wheel` event. But its `touchend` can't be cancelled, unlike that of a tap.
  listen("touchend", ({ cancelable }) => !cancelable && aim.userMovesPage());
  listen("keydown", key);
  listen("wheel", () => aim.userMovesPage());
  listen("scroll", () => aim.pageScrolls());
}

/**
 * Decides about each click after the first in a quick series, such as a double click. "refuse" ignores the click and
 * tells the user why. "drop" ignores the click silently.
 */
function judgeNextClick(last: Click, button: Element, at: number): "take" | "refuse" | "drop" {
  if (!isMoney(button) && at - last.at >= REACTION_MS) return "take";
  // If the last click has put another button or a question under the pointer, refuse this click, because the user can't
  // have read the new text yet.
  if (!button.contains(last.hit) || isAsking(button)) return "refuse";
  return isMoney(button) ? "drop" : "take";
}

const isMoney = (button: Element) => button.closest("[data-money]") !== null;
const isAsking = (button: Element) => button.matches("[data-asks]");

/** Returns a text that identifies the button's action. Leaves out prices in the label, because they change. */
function deedOf(button: Element): string {
  const whose = button.closest("[data-money]")?.getAttribute("data-money");
  const owner = button.closest("tr, [data-price-line]");
  const [name] = (button.getAttribute("aria-label") ?? button.textContent).split(/[\d—]/);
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
