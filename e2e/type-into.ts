import type { Locator } from "playwright-core";

/** How long each key is held down, in ms, so that the page can react to each key before the next one. */
const KEY_MS = 20;

/** How far from the left edge of a field users click, in px. Most numbers stand at the right edge. */
const BESIDE_TEXT = 12;

/**
 * Replaces the text of a field as most users do: with a click into the empty space beside the text, and one key after
 * the other. Nobody presses "select all" before, so the program must select the old text.
 */
export async function typeInto(field: Locator, text: string): Promise<void> {
  const height = (await field.boundingBox())?.height ?? 0;
  await field.click({ position: { x: BESIDE_TEXT, y: height / 2 } });
  await field.page().keyboard.type(text, { delay: KEY_MS });
}
