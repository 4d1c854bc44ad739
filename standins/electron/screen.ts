/*
 * Answers both queries with the same fixed display, whatever rectangle the caller asks about.
 */
import type { Display, Screen } from "electron";

const display = { workArea: { x: 0, y: 0, width: 1920, height: 1040 } } as Display;

export const screen = {
  getPrimaryDisplay: () => display,
  getDisplayMatching: () => display,
} satisfies Pick<Screen, "getPrimaryDisplay" | "getDisplayMatching">;
