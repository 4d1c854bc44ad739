import type { Rectangle } from "electron";

const PREFERRED = { width: 1480, height: 900 };
const MINIMUM = { width: 1024, height: 600 };

export interface WindowBounds {
  x?: number;
  y?: number;
  width: number;
  height: number;
  minWidth: number;
  minHeight: number;
  maxWidth?: number;
  maxHeight?: number;
}

/**
 * Windows and macOS leave their taskbar free by themselves. There a maximum would also hold for the invisible frame, for a
 * larger display and for the full screen, and leave a strip free in each.
 */
export const needsMaximum = (platform = process.platform): boolean => platform !== "win32" && platform !== "darwin";

/** The main window in the middle of the work area, never larger than it. Without a work area the system places it. */
export function initialBounds(area: Rectangle | null, hasMaximum = needsMaximum()): WindowBounds {
  if (!area) return { ...PREFERRED, minWidth: MINIMUM.width, minHeight: MINIMUM.height };
  const width = Math.min(PREFERRED.width, area.width);
  const height = Math.min(PREFERRED.height, area.height);
  return {
    x: area.x + Math.round((area.width - width) / 2),
    y: area.y + Math.round((area.height - height) / 2),
    width,
    height,
    minWidth: Math.min(MINIMUM.width, area.width),
    minHeight: Math.min(MINIMUM.height, area.height),
    ...(hasMaximum && { maxWidth: area.width, maxHeight: area.height }),
  };
}
