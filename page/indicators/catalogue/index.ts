import type { IndicatorCategory, IndicatorDefinition } from "./definition";
import { OSCILLATORS } from "./oscillators";
import { PRICE_OVERLAYS } from "./price-overlays";
import { VOLATILITY_AND_VOLUME } from "./volatility-and-volume";

export type * from "./definition";

/** Every indicator the charts offer, in the order of the picker. */
export const indicatorCatalogue: readonly IndicatorDefinition[] = [
  ...PRICE_OVERLAYS,
  ...OSCILLATORS,
  ...VOLATILITY_AND_VOLUME,
];

const byId = new Map(indicatorCatalogue.map((definition) => [definition.id, definition]));

export const findIndicatorDef = (id: string): IndicatorDefinition | undefined => byId.get(id);

export const indicatorCategoryLabels: Readonly<Record<IndicatorCategory, string>> = {
  trend: "Trend",
  momentum: "Momentum",
  volatility: "Volatilitaet",
  volume: "Volumen",
};
