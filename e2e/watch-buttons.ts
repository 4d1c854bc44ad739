import type { Page } from "playwright-core";

/**
 * Notes where each button lies, and what trades where another one lay less than a second ago. Rows and price lines may
 * take each other's places; within each, and elsewhere, every button has its own.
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
    // Half a pixel is nobody's press.
    const isOver = (one: Seen, other: Seen) =>
      Math.min(one.right, other.right) - Math.max(one.left, other.left) > 1 &&
      Math.min(one.bottom, other.bottom) - Math.max(one.top, other.top) > 1;

    let lain: Seen[] = [];
    const slides = new Map<string, Element>();
    const watched = { looks: 0, slides, forget: () => {} };
    const look = () => {
      const now = [...document.querySelectorAll(BUTTONS)].flatMap(seen);
      lain = lain.filter(({ at }) => performance.now() - at < JUST_MS);
      for (const one of now.filter(({ button }) => button.closest("[data-money]")))
        for (const last of lain)
          if (isOther(one, last) && isOver(one, last)) slides.set(`"${one.name}" where "${last.name}" was`, one.button);
      lain.push(...now);
      watched.looks++;
    };
    setInterval(look, 50);
    watched.forget = () => {
      lain = [];
      slides.clear();
      look();
      watched.looks = 0;
    };
    return watched;
  });
  return {
    /** What slides by itself when this happens, of all that lies within a part of the page. */
    async slidesAt(happen: () => Promise<unknown>, within: string): Promise<string[]> {
      await watch.evaluate(({ forget }) => forget());
      await happen();
      // A busy page takes longer to show it, and looks as rarely.
      await page.waitForFunction((watched) => watched.looks > 5, watch, { polling: 50 });
      return watch.evaluate(
        ({ slides }, place) => [...slides].filter(([, button]) => button.closest(place)).map(([slide]) => slide),
        within,
      );
    },
  };
}
