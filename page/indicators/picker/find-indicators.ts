import { type IndicatorCategory, indicatorCatalogue, indicatorCategoryLabels } from "../catalogue";

export type PickerCategory = "all" | IndicatorCategory;

const inCategory = (category: PickerCategory) =>
  category === "all" ? indicatorCatalogue : indicatorCatalogue.filter((definition) => definition.category === category);

/** The categories of the picker, each with the number of its indicators. */
export const INDICATOR_CATEGORIES = (["all", "trend", "momentum", "volatility", "volume"] as const).map((id) => ({
  id,
  label: id === "all" ? "Alle" : indicatorCategoryLabels[id],
  count: inCategory(id).length,
}));

/** Spaces count as typed, so "ma " doesn't find "MACD". A search for only spaces finds all indicators. */
export function findIndicators(category: PickerCategory, search: string) {
  const text = search.trim() === "" ? "" : search.toLowerCase();
  return inCategory(category).filter(({ label, shortName, description }) =>
    [label, shortName, description].some((field) => field.toLowerCase().includes(text)),
  );
}
