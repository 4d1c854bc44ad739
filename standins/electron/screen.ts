import type { Display, Rectangle, Screen } from "electron";

/** The displays that the host believes in; a test may put others here. */
export const displays: { workArea: Rectangle }[] = [{ workArea: { x: 0, y: 0, width: 1920, height: 1040 } }];

const overlap = (a: Rectangle, b: Rectangle) =>
  Math.max(0, Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x)) *
  Math.max(0, Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y));

export const screen = {
  getPrimaryDisplay: () => displays[0] as Display,
  getDisplayMatching: (bounds) =>
    displays.reduce((best, display) =>
      overlap(display.workArea, bounds) > overlap(best.workArea, bounds) ? display : best,
    ) as Display,
} satisfies Pick<Screen, "getPrimaryDisplay" | "getDisplayMatching">;
