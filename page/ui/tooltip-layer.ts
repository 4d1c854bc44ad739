/**
 * Shows the tooltips of the whole page, so that buttons and table cells need no component or listener for them. A
 * tooltip appears for the element under the pointer or with the keyboard focus. Its text is the attribute
 * `data-tooltip`, or the whole text of an element with `data-cut`, if that text is cut off.
 */
import { OPEN_DIALOGS } from "./dialogs";
import styles from "./Tooltip.module.css";

const DELAY_MS = 400;
const GAP = 6;
const OWNERS = "[data-tooltip], [data-cut]";

let bubble: HTMLElement | undefined;
let owner: Element | null = null;
let timer: ReturnType<typeof setTimeout> | undefined;
/**
 * The element that the user has pressed last. Its tooltip stays hidden until the pointer has left the element and
 * returned, because the tooltip could cover the outcome of the press.
 */
let pressed: Element | null = null;
/** The text from `sayAt`, which is shown instead of the element's own tooltip. */
let givenText: string | null = null;
/**
 * True while the user moves the focus with the keyboard, so that a focused element shows its tooltip. False when the
 * focus only returns from a closed menu.
 */
let isFocusMoving = false;

if (typeof document !== "undefined") {
  // Show no tooltip while a mouse button is held down, because the tooltip would be in the way during a drag.
  document.addEventListener("pointerover", ({ target, buttons }) => aim(buttons ? null : target, DELAY_MS), {
    passive: true,
  });
  document.addEventListener("focusin", ({ target }) => {
    if (target instanceof Element && isFocusMoving && target.matches(":focus-visible")) aim(target, 0);
  });
  document.addEventListener("focusout", hide);
  document.addEventListener("pointerdown", press, { capture: true, passive: true });
  // Scrolling hides a tooltip. But the text from `sayAt` moves along with its button, so that the user can read it.
  document.addEventListener("scroll", () => (givenText ? show() : hide()), { capture: true, passive: true });
  document.addEventListener(
    "keydown",
    ({ key }) => {
      isFocusMoving = !["Enter", " ", "Escape"].includes(key);
      if (key === "Escape") hide();
    },
    { capture: true },
  );
}

/**
 * Shows this text in a tooltip at the element, without the usual delay. The tooltip disappears when the pointer leaves
 * the element, or when the user next presses a mouse button.
 */
export function sayAt(element: Element, text: string): void {
  hide();
  owner = element;
  givenText = text;
  show();
}

function press({ target }: Event) {
  hide();
  isFocusMoving = false;
  // No tooltip appears while the pointer stays in `pressed`. So choose the button, not a larger element around it,
  // whose other buttons must still show their tooltips.
  pressed = target instanceof Element ? (target.closest("button") ?? target.closest(OWNERS)) : null;
}

function aim(target: EventTarget | null, delay: number) {
  if (givenText && target instanceof Element && owner?.contains(target)) return;
  if (delay > 0 && target instanceof Element && pressed?.contains(target)) return;
  pressed = null;
  const next = target instanceof Element ? target.closest(OWNERS) : null;
  if (next === owner) return;
  hide();
  owner = next;
  if (next && textOf(next)) timer = setTimeout(show, delay);
}

/**
 * Returns the text of the element's tooltip, usually its `data-tooltip`. An element that has only `data-cut` shows its
 * own text in the tooltip if that text is cut off, otherwise the tooltip of an element around it.
 */
function textOf(element: Element): string | null {
  if (givenText) return givenText;
  if (element.hasAttribute("data-tooltip")) return element.getAttribute("data-tooltip");
  if ([element, ...element.children].some(isCutOff)) return element.textContent;
  return element.parentElement?.closest("[data-tooltip]")?.getAttribute("data-tooltip") ?? null;
}

/** The 4 px are for letters that are a little higher than their line. */
const isCutOff = ({ scrollWidth, clientWidth, scrollHeight, clientHeight }: Element) =>
  scrollWidth > clientWidth || scrollHeight > clientHeight + 4;

function hide() {
  clearTimeout(timer);
  owner?.removeAttribute("aria-describedby");
  owner = null;
  givenText = null;
  changes?.disconnect();
  bubble?.remove();
}

/** Updates or hides the open tooltip when the element's `data-tooltip` changes. */
const changes =
  typeof MutationObserver === "undefined"
    ? undefined
    : new MutationObserver(() => (owner && textOf(owner) ? show() : hide()));

function show() {
  const text = owner && textOf(owner);
  if (!owner?.isConnected || !text) return;
  changes?.observe(owner, { attributeFilter: ["data-tooltip"] });
  bubble ??= Object.assign(document.createElement("div"), { id: "tooltip", role: "tooltip", popover: "manual" });
  bubble.className = styles.tooltip ?? "";
  bubble.textContent = text;
  // If the element is in a dialog, put the tooltip there, because screen readers ignore everything outside the dialog.
  (owner.closest(OPEN_DIALOGS) ?? document.body).append(bubble);
  bubble.showPopover?.();
  if (owner.getAttribute("aria-label") !== text) owner.setAttribute("aria-describedby", bubble.id);

  const at = owner.getBoundingClientRect();
  const { offsetWidth: width, offsetHeight: height } = bubble;
  const left = Math.min(Math.max(at.left + (at.width - width) / 2, GAP), window.innerWidth - width - GAP);
  const below = at.bottom + GAP;
  const top = below + height > window.innerHeight - GAP ? at.top - height - GAP : below;
  Object.assign(bubble.style, { left: `${left}px`, top: `${Math.max(top, GAP)}px` });
}
