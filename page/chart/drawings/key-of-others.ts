import { OPEN_DIALOGS } from "../../ui";

const TEXTLESS_INPUTS = ["button", "checkbox", "color", "radio", "range"];

/** Keys that are pressed there say nothing to the drawings: what is typed, and all in a dialog or a menu over them. */
export const isKeyOfOthers = (target: EventTarget | null): boolean =>
  isTextEntry(target) || (target instanceof Element && target.closest(`${OPEN_DIALOGS}, [role=menu]`) !== null);

function isTextEntry(target: EventTarget | null): boolean {
  if (target instanceof HTMLInputElement) return !TEXTLESS_INPUTS.includes(target.type);
  return target instanceof HTMLElement && (target.isContentEditable || target.matches("textarea, select"));
}
