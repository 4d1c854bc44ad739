import type { Page } from "playwright-core";

/**
 * Scrolls a list as fast as a wheel turns, and back from each end, so that short lists scroll all the time, too. Returns
 * the times between frames in ms.
 */
export const scrolledFrames = (page: Page, selector: string, ms: number): Promise<number[]> =>
  page.evaluate(
    async ([selector, ms]) => {
      let list = document.querySelector(selector)?.parentElement;
      while (list && list.scrollHeight <= list.clientHeight) list = list.parentElement;
      if (!list) throw new Error(`${selector} doesn't scroll`);
      const begin = performance.now();
      const times: number[] = [];
      let step = 60;
      for (let last = begin; last - begin < ms; ) {
        const before = list.scrollTop;
        list.scrollBy(0, step);
        if (list.scrollTop === before) step = -step;
        const now = await new Promise<number>((resolve) => requestAnimationFrame(() => resolve(performance.now())));
        times.push(now - last);
        last = now;
      }
      return times;
    },
    [selector, ms] as const,
  );

export const meanOf = (times: readonly number[]): number => times.reduce((sum, time) => sum + time, 0) / times.length;
