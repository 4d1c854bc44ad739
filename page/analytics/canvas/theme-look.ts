/** The page's colours and font, for painting on a canvas. CSS doesn't apply to what is painted there. */
export interface ThemeLook {
  isLight: boolean;
  up: string;
  down: string;
  text: string;
  quiet: string;
  border: string;
  surface: string;
  font: string;
  /** The text size that the user chose, relative to the normal size: 1 is normal. */
  textScale: number;
}

const NORMAL_TEXT_PX = 13;

export function themeLook(element: Element): ThemeLook {
  const style = getComputedStyle(element);
  const colour = (name: string) => style.getPropertyValue(name).trim();
  const root = Number.parseFloat(getComputedStyle(document.documentElement).fontSize);
  return {
    isLight: style.colorScheme === "light",
    up: colour("--c-up"),
    down: colour("--c-down"),
    text: colour("--c-text-primary"),
    quiet: colour("--c-text-muted"),
    border: colour("--c-border"),
    surface: colour("--c-bg-elevated"),
    font: style.fontFamily || "sans-serif",
    textScale: (root || NORMAL_TEXT_PX) / NORMAL_TEXT_PX,
  };
}
