import { plainDecimal } from "../ui";

/**
 * Whether a number field holds a text that can't be read as one number. The form counts it as empty, and an empty
 * stop-loss is none: no order may go out while the screen shows something else.
 */
export function hasUnreadableField(root: HTMLElement | null): boolean {
  const fields = root?.querySelectorAll<HTMLInputElement>('input[inputmode="decimal"]') ?? [];
  const unreadable = [...fields].find(({ value }) => plainDecimal(value) === null);
  unreadable?.focus();
  return unreadable !== undefined;
}
