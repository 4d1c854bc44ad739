import { isPanelId, PANELS, type PanelId } from "../panels";

export function panelTitle(component: string): string {
  return (isPanelId(component) && PANELS[component].title) || capitalised(component);
}

const capitalised = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

/** Default titles from earlier versions. If a stored layout still contains one, the current title replaces it. */
const LEGACY_PANEL_TITLES: ReadonlyMap<PanelId, string> = new Map<PanelId, string>([
  ["liquidityHeatmap", "Liquiditäts-Heatmap"],
  ["liquidationHeatmap", "Liquidation Heatmap"],
]);

/**
 * Returns the new default title if `title` is an outdated default title. Returns null for a title that a user, a preset
 * or a chart has chosen.
 */
export function legacyTitleReplacement(component: string | undefined, title: string | undefined): string | null {
  if (!component || !title || component === "chart") return null;
  const outdated = title === capitalised(component) || title === LEGACY_PANEL_TITLES.get(component as PanelId);
  const current = panelTitle(component);
  return outdated && current !== title ? current : null;
}
