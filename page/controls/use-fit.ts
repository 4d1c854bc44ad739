import { useCallback } from "react";

/**
 * For a bar whose texts differ in length by user, language and text size: takes one step after the other, as words in
 * the attribute `data-fit`, until the content is no wider than the bar. The styles say what each step leaves out.
 */
export function useFit(steps: readonly string[]) {
  return useCallback(
    (bar: HTMLElement | null) => {
      if (!bar) return;
      const fit = () => {
        for (let taken = 0; taken <= steps.length; taken++) {
          bar.dataset.fit = steps.slice(0, taken).join(" ");
          if (bar.scrollWidth <= bar.clientWidth) break;
        }
      };
      // All digits are equally wide: a changed price can't change the widths, and is not measured.
      let shape = "";
      const content = new MutationObserver(() => {
        const next = (bar.textContent ?? "").replace(/\d/g, "0");
        if (next === shape) return;
        shape = next;
        fit();
      });
      const size = new ResizeObserver(fit);
      content.observe(bar, { childList: true, characterData: true, subtree: true });
      size.observe(bar);
      return () => {
        content.disconnect();
        size.disconnect();
      };
    },
    [steps],
  );
}
