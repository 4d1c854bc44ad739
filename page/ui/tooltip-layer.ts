/**
 * One tooltip for the whole page: it shows the `data-tooltip` of the element under the pointer or with the keyboard
 * focus, or the whole text of a `data-cut` that has no room for it. Hundreds of buttons and table cells so
 * carry a tooltip without a component or a listener of their own.
 */
import { OPEN_DIALOGS } from "./dialogs";
import styles from "./Tooltip.module.css";

const DELAY_MS = 400;
const GAP = 6;
const OWNERS = "[data-tooltip], [data-cut]";

let bubble: HTMLElement | undefined;
let owner: Element | null = null;
let timer: ReturnType<typeof setTimeout> | undefined;
/** Whoever presses knows what it does, and looks for the outcome beside it: it says nothing more until the pointer returns. */
let pressed: Element | null = null;
/** What is said in place of the owner's own words. */
let said: string | null = null;
/** The focus was moved by a key. Where it merely returns, as from a menu that closes, nobody looks for a tooltip. */
let isFocusMoving = false;

if (typeof document !== "undefined") {
  // Over what is being dragged it would only be in the way.
  document.addEventListener("pointerover", ({ target, buttons }) => aim(buttons ? null : target, DELAY_MS), {
    passive: true,
  });
  document.addEventListener("focusin", ({ target }) => {
    if (target instanceof Element && isFocusMoving && target.matches(":focus-visible")) aim(target, 0);
  });
  document.addEventListener("focusout", hide);
  document.addEventListener("pointerdown", press, { capture: true, passive: true });
  // What was said is for a hand that rests, also over a list that slides once more.
  document.addEventListener("scroll", () => (said ? show() : hide()), { capture: true, passive: true });
  document.addEventListener(
    "keydown",
    ({ key }) => {
      isFocusMoving = !["Enter", " ", "Escape"].includes(key);
      if (key === "Escape") hide();
    },
    { capture: true },
  );
}

/** At once, and until the pointer leaves or presses again. */
export function sayAt(element: Element, text: string): void {
  hide();
  owner = element;
  said = text;
  show();
}

function press({ target }: Event) {
  hide();
  isFocusMoving = false;
  // Never what holds others: they have told nothing yet.
  pressed = target instanceof Element ? (target.closest("button") ?? target.closest(OWNERS)) : null;
}

function aim(target: EventTarget | null, delay: number) {
  if (said && target instanceof Element && owner?.contains(target)) return;
  if (delay > 0 && target instanceof Element && pressed?.contains(target)) return;
  pressed = null;
  const next = target instanceof Element ? target.closest(OWNERS) : null;
  if (next === owner) return;
  hide();
  owner = next;
  if (next && textOf(next)) timer = setTimeout(show, delay);
}

/** A name that is shown whole leaves the word to what stands around it. */
function textOf(element: Element): string | null {
  if (said) return said;
  if (element.hasAttribute("data-tooltip")) return element.getAttribute("data-tooltip");
  if (element.scrollWidth > element.clientWidth) return element.textContent;
  return element.parentElement?.closest("[data-tooltip]")?.getAttribute("data-tooltip") ?? null;
}

function hide() {
  clearTimeout(timer);
  owner?.removeAttribute("aria-describedby");
  owner = null;
  said = null;
  changes?.disconnect();
  bubble?.remove();
}

/** What it says may end while it is read. */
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
  // Inside a modal dialog everything outside of it is hidden from screen readers.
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
