import { MoneyPlaces } from "./money-places";
import { isTextEntry } from "./text-entry";
import { sayAt } from "./tooltip-layer";

/** Nobody can hold back a press that was on its way for less, nor has read what came. */
const ON_ITS_WAY_MS = 300;

/** So long the page may still move after the wheel or a drag. */
const COMES_TO_REST_MS = 150;

/** A hand that rests still trembles. */
const TREMBLE_PX = 3;

const BUTTONS =
  "button, a[href], label, [role=menuitem], [role=menuitemcheckbox], [role=tab], [role=option], [data-money]";

/**
 * A press is for the button that the hand was put on. What has come under a resting hand by itself takes no press for a
 * moment, and where money hangs on it not the first one at all; there a double click is one press. `why` is said at the
 * button: whoever presses again has read it. What the user's own doing brings, such as a question, is meant for him.
 *
 * One rule for the whole page, heard before anybody else. A finger rests nowhere, and programs press as they like.
 */
export function guardPresses(why: () => string): void {
  const places = new MoneyPlaces(ON_ITS_WAY_MS);
  const hand = { x: -1, y: -1 };
  /** What the hand was put on, and what lies there by now. */
  let meant: Element | null = null;
  let under: Element | null = null;
  let cameAt = 0;
  /** Nobody has read it before. */
  let readAt = 0;
  /** The pointer whose press doesn't count. */
  let dropped: number | null = null;
  /** What the first click of a double click has pressed, and when. */
  let first: Element | null = null;
  let firstAt = 0;

  const mean = (button: Element | null, read = 0) => {
    meant = under = button;
    readAt = read;
  };
  /** Also where it was gone for a while, as with its account, and is drawn anew. */
  const isSame = (former: Element | null, button: Element) =>
    former !== null &&
    (button.contains(former) ||
      (isMoney(button) && places.isAfter(former, button) && deedOf(former) === deedOf(button)));
  const buttonAtHand = () => buttonAt(document.elementFromPoint(hand.x, hand.y));

  /** While it is set the user himself moves what is shown. */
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
    // Or over an edge, by however little.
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
    // Only a pointer's own click follows its press.
    if (dropped !== null && (event as PointerEvent).pointerId === dropped) return drop(event);
    const button = buttonAt(event.target);
    const isSecond = event.detail > 1 && first !== null && button !== null;
    if (isSecond && (isMoney(button) || event.timeStamp - firstAt < ON_ITS_WAY_MS)) {
      // It may also ask in its own place: who keeps pressing has then read it.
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

/** What it does, and to what. The figures, which change, stand at its end. */
function deedOf(button: Element): string {
  const whose = button.closest("[data-money]")?.getAttribute("data-money");
  const owner = button.closest("tr, [data-price-line]");
  const [name] = nameOf(button).split(/[\d—]/);
  return [whose, owner?.id, owner?.getAttribute("data-price-line"), button.className, name].join();
}

/** Held down they would act again and again, on whatever comes next. In a text they repeat, and so does undoing. */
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
