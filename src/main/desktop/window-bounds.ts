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
 * Returns true if the window needs a maximum size, so that a maximized window leaves the taskbar free. Windows and
 * macOS do this by themselves. There, a maximum size would also limit the full screen and leave a gap.
 */
export const needsMaximum = (platform = process.platform): boolean => platform !== "win32" && platform !== "darwin";

/**
 * Returns the size and position of the main window: in the middle of the work area, and never larger than the work
 * area. If `area` is null, returns only a size, and the system chooses the position.
 */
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
