import { plainDecimal } from "../../../ui";

/** For a field whose number can be read, and comes to nothing that could be sent. */
export const UNUSABLE_FIELD = { "data-unusable": true };

/**
 * Whether a field holds a text that the order would leave out, as one that can't be read as a number. An empty
 * stop-loss is none: no order may go out while the screen shows something else.
 */
export function hasUnreadableField(root: HTMLElement | null): boolean {
  const fields = root?.querySelectorAll<HTMLInputElement>('input[inputmode="decimal"], input[data-unusable]') ?? [];
  const unreadable = [...fields].find((field) => "unusable" in field.dataset || plainDecimal(field.value) === null);
  unreadable?.focus();
  return unreadable !== undefined;
}
