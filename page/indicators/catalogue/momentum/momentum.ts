import type { IndicatorDefinition } from "../../definition";
import { INDICATOR_PALETTE } from "../../indicator-options";
import { period, priceSource, slot, sourceOf } from "../parts";

export const momentum: IndicatorDefinition = {
  id: "momentum",
  label: "Momentum",
  shortName: "MOM",
  category: "momentum",
  description: "close - close[n bars ago].",
  target: "subpane",
  style: "line",
  slots: [slot("mom", "Momentum", INDICATOR_PALETTE.violet, 2)],
  params: [period([1, 100], 10), priceSource],
  compute: (study, params) => {
    const price = sourceOf(study, params);
    const length = params.number("period");
    return { mom: (at) => price(at) - price(at - length) };
  },
};
