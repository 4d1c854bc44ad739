import type { Page } from "playwright-core";

/**
 * Records the place of every button, and finds trading buttons that appear where another button was less than a second
 * ago. Buttons of different table rows or price lines aren't compared, because a whole row or line may take the place
 * of another.
 */
export async function watchButtons(page: Page) {
  const watch = await page.evaluateHandle(() => {
    const BUTTONS = "button:enabled, a[href], [role=tab]";
    const JUST_MS = 1000;
    const nameOf = (button: Element) =>
      (button.getAttribute("aria-label") || button.textContent || button.className).replace(/:.*|\d[\d.,']*/g, "");
    const seen = (button: Element) => {
      const { left, right, top, bottom } = button.getBoundingClientRect();
      const isOnTop = button.contains(document.elementFromPoint((left + right) / 2, (top + bottom) / 2));
      const owner = button.closest("tr, [data-price-line]");
      return isOnTop ? [{ button, name: nameOf(button), owner, left, right, top, bottom, at: performance.now() }] : [];
    };
    type Seen = ReturnType<typeof seen>[number];
    const isOther = (one: Seen, other: Seen) =>
      one.button !== other.button && one.name !== other.name && one.owner === other.owner;
    // Ignore an overlap of up to 1 px, because nobody clicks there.
    const isOver = (one: Seen, other: Seen) =>
      Math.min(one.right, other.right) - Math.max(one.left, other.left) > 1 &&
      Math.min(one.bottom, other.bottom) - Math.max(one.top, other.top) > 1;

    let recent: Seen[] = [];
    const slides = new Map<string, Element>();
    const watched = { looks: 0, slides, forget: () => {} };
    const look = () => {
      const now = [...document.querySelectorAll(BUTTONS)].flatMap(seen);
      recent = recent.filter(({ at }) => performance.now() - at < JUST_MS);
      for (const one of now.filter(({ button }) => button.closest("[data-money]")))
        for (const last of recent)
          if (isOther(one, last) && isOver(one, last)) slides.set(`"${one.name}" where "${last.name}" was`, one.button);
      recent.push(...now);
      watched.looks++;
    };
    setInterval(look, 50);
    watched.forget = () => {
      recent = [];
      slides.clear();
      look();
      watched.looks = 0;
    };
    return watched;
  });
  return {
    /** Returns the trading buttons inside `within` that moved to another button's place while `happen` was running. */
    async slidesAt(happen: () => Promise<unknown>, within: string): Promise<string[]> {
      await watch.evaluate(({ forget }) => forget());
      await happen();
      // Wait for several checks. On a busy page, both the changes and the checks come later.
      await page.waitForFunction((watched) => watched.looks > 5, watch, { polling: 50 });
      return watch.evaluate(
        ({ slides }, place) => [...slides].filter(([, button]) => button.closest(place)).map(([slide]) => slide),
        within,
      );
    },
  };
}
