import type { Locator } from "playwright-core";

/** How long each key is held down, in ms, so that the page can react to each key before the next one. */
const KEY_MS = 20;

/**
 * Replaces a field's text as a user does: with a click, "select all", and one key after the other. If the program has
 * already put the cursor into the field, the user types at once, so the program must have selected the old text. Before
 * a test replaces a text that it has typed just before, it must select this text itself.
 */
export async function typeInto(field: Locator, text: string): Promise<void> {
  if (!(await field.evaluate((element) => element === document.activeElement))) {
    await field.click();
    await field.press("ControlOrMeta+a");
  }
  await field.page().keyboard.type(text, { delay: KEY_MS });
}
