const TEXTLESS_INPUTS = ["button", "checkbox", "color", "radio", "range"];

/** Returns true if the user can type text into the element, so that keys there aren't shortcuts. */
export function isTextEntry(target: EventTarget | null): boolean {
  if (target instanceof HTMLInputElement) return !TEXTLESS_INPUTS.includes(target.type);
  return target instanceof HTMLElement && (target.isContentEditable || target.matches("textarea"));
}
