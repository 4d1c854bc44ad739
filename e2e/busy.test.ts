import { readFileSync } from "node:fs";
import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import type { MenuView } from "../standins/electron/control";
import { BUSY_USER } from "./busy-world";
import { launch } from "./harness";

/** Menu commands that the test skips: they open no panel or dialog, or they would sign out or change the layout. */
const LEFT_OUT =
  /^(auth|updates|trade|theme|density|layout)\.|^workspace\.(import|export|new)|^chart\.(tf|draw|new|clear)/;

test("after a year of use, every panel and dialog is readable and shows no error", async () => {
  const { page, shell, hostLog } = await launch(BUSY_USER);
  await page.locator("main").waitFor();

  // The symbol dialog has a tab for each account. With 12 long names, there must still be room for the symbols.
  await page.getByRole("button", { name: "Symbole" }).first().click();
  const dialog = page.getByRole("dialog");
  await dialog.getByRole("tab").nth(12).waitFor();
  const heightOf = async (part: Locator) => (await part.boundingBox())?.height ?? 0;
  expect(await heightOf(dialog.getByRole("tablist"))).toBeLessThan((await heightOf(dialog)) / 3);
  await page.keyboard.press("Escape");

  const faults: Record<string, string[]> = {};
  for (const { id, label } of itemsIn(await shell.menu())) {
    if (!id || LEFT_OUT.test(id)) continue;
    await shell.clickMenu(id);
    await page.waitForTimeout(200);
    const found = [...(await page.evaluate(faultsOnScreen)), ...(await page.evaluate(blankAfterScrolling))];
    if (found.length) faults[label] = found;
    await page.keyboard.press("Escape");
  }
  expect(faults).toEqual({});
  expect(readFileSync(hostLog, "utf8")).not.toMatch(/oversized|too.large|timeout/i);
});

const itemsIn = (items: readonly MenuView[]): MenuView[] =>
  items.flatMap((item) => [item, ...itemsIn(item.items ?? [])]);

/** Runs in the page. Returns the texts that are cut off by their buttons, and all error messages. */
function faultsOnScreen(): string[] {
  const seen = (selector: string) =>
    [...document.querySelectorAll<HTMLElement>(selector)].filter((element) => element.checkVisibility());
  return [
    ...seen("button")
      .filter(({ scrollHeight, clientHeight }) => scrollHeight > clientHeight + 2)
      .map(({ textContent }) => `higher than its button: ${textContent}`),
    ...seen("[role=alert]").flatMap(({ textContent }) => textContent || []),
  ];
}

/** Runs in the page. Scrolls every long list to its middle. Returns the lists that then show no text. */
async function blankAfterScrolling(): Promise<string[]> {
  const lists = [...document.querySelectorAll<HTMLElement>("body *")].filter(
    (element) =>
      element.checkVisibility() &&
      element.clientHeight > 60 &&
      element.scrollHeight > 2 * element.clientHeight &&
      /auto|scroll/.test(getComputedStyle(element).overflowY),
  );
  for (const list of lists) list.scrollTop = list.scrollHeight / 2;
  const showsText = (list: HTMLElement) => {
    const { top, bottom, height } = list.getBoundingClientRect();
    // Look in the lower half, because the header of a table is always visible. Check the text of elements with children,
    // too: the lower half of the journal may show only a note, and the note's element contains an element for its tags.
    return [...list.querySelectorAll("*")].some((element) => {
      const place = element.getBoundingClientRect();
      const isSeen = place.bottom > top + height / 2 && place.top < bottom;
      return isSeen && [...element.childNodes].some((node) => node instanceof Text && node.data.trim());
    });
  };
  let blank = lists;
  // A busy computer needs longer to draw the rows.
  const until = performance.now() + 5000;
  do {
    await new Promise((resolve) => setTimeout(resolve, 300));
    blank = blank.filter((list) => !showsText(list));
  } while (blank.length > 0 && performance.now() < until);
  return blank.map(({ className }) => `blank after scrolling: ${className}`);
}
