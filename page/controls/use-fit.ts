import { useCallback } from "react";

/**
 * Returns a ref for a bar whose content may be wider than the bar. Adds the words in `steps` one by one to the bar's
 * attribute `data-fit`, until the content fits. The styles define what each word hides.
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
      // All digits have the same width, so a price that changes only its digits doesn't need a new measurement.
      let shape = "";
      const content = new MutationObserver(() => {
        const next = (bar.textContent ?? "").replace(/\d/g, "0");
        if (next === shape) return;
        shape = next;
        fit();
      });
      // Observe the content only after the browser has reported the bar's first size, which it does before painting the
      // bar. Otherwise, a new bar would be measured twice.
      const size = new ResizeObserver(() => {
        content.observe(bar, { childList: true, characterData: true, subtree: true });
        fit();
      });
      size.observe(bar);
      return () => {
        content.disconnect();
        size.disconnect();
      };
    },
    [steps],
  );
}
