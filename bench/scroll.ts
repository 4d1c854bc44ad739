import type { Page } from "playwright-core";

/** Scrolls a list as fast as a wheel turns. Returns the times between frames in ms. */
export const scrolledFrames = (page: Page, selector: string, ms: number): Promise<number[]> =>
  page.evaluate(
    async ([selector, ms]) => {
      const list = document.querySelector(selector)?.parentElement;
      const begin = performance.now();
      const times: number[] = [];
      for (let last = begin; last - begin < ms; ) {
        list?.scrollBy(0, 60);
        const now = await new Promise<number>((resolve) => requestAnimationFrame(() => resolve(performance.now())));
        times.push(now - last);
        last = now;
      }
      return times;
    },
    [selector, ms] as const,
  );

export const meanOf = (times: readonly number[]): number => times.reduce((sum, time) => sum + time, 0) / times.length;
