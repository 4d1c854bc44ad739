import { type IndicatorCategory, indicatorCatalogue, indicatorCategoryLabels } from "../catalogue";

export type PickerCategory = "all" | IndicatorCategory;

const inCategory = (category: PickerCategory) =>
  category === "all" ? indicatorCatalogue : indicatorCatalogue.filter((definition) => definition.category === category);

/** With the number of indicators of each. */
export const INDICATOR_CATEGORIES = (["all", "trend", "momentum", "volatility", "volume"] as const).map((id) => ({
  id,
  label: id === "all" ? "Alle" : indicatorCategoryLabels[id],
  count: inCategory(id).length,
}));

/** Blanks count as typed, so that "ma " finds no "MACD"; blanks alone search for nothing. */
export function findIndicators(category: PickerCategory, search: string) {
  const text = search.trim() === "" ? "" : search.toLowerCase();
  return inCategory(category).filter(({ label, shortName, description }) =>
    [label, shortName, description].some((field) => field.toLowerCase().includes(text)),
  );
}
