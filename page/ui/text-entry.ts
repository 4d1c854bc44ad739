const TEXTLESS_INPUTS = ["button", "checkbox", "color", "radio", "range"];

/** Keys that are pressed there are meant for the text. */
export function isTextEntry(target: EventTarget | null): boolean {
  if (target instanceof HTMLInputElement) return !TEXTLESS_INPUTS.includes(target.type);
  return target instanceof HTMLElement && (target.isContentEditable || target.matches("textarea"));
}
