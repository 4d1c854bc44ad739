import { vi } from "vitest";
import { hexToRgba } from "../chart-look";

/** The chart kit draws and reads colours through the browser, which is not there in a test. */
export function letChartsRun(): void {
  const context = new Proxy({}, { get: (_, name) => () => (name === "measureText" ? { width: 10 } : undefined) });
  vi.spyOn(HTMLCanvasElement.prototype, "getContext").mockImplementation((() => context) as never);
  const read = window.getComputedStyle.bind(window);
  vi.spyOn(window, "getComputedStyle").mockImplementation((element) => {
    const { color } = (element as HTMLElement).style;
    return color ? ({ color: hexToRgba(color, 1) } as CSSStyleDeclaration) : read(element);
  });
}
