import { isPanelId, PANELS } from "../panels";
import type { Needs } from "./dock-room";

const BASE_TEXT = 13;
const LEAST = [240, 120] as const;

/**
 * Returns what the dock must know to resize a kind of panel: its minimum size and preferred height, in px at the
 * current text size, and its role, which decides how early it is resized (see `ROLES`).
 */
export function panelNeeds(component: string): Needs {
  const row = isPanelId(component) ? PANELS[component] : undefined;
  const [width, height] = row?.least ?? LEAST;
  const scale = textScale();
  return {
    least: { width: Math.round(width * scale), height: Math.round(height * scale) },
    comfort: Math.round((row?.comfort ?? 0) * scale),
    role: row?.role ?? "keeps",
  };
}

/** Returns the ratio of the current text size to the normal one. */
export const textScale = (): number =>
  (Number.parseFloat(getComputedStyle(document.documentElement).fontSize) || BASE_TEXT) / BASE_TEXT;
