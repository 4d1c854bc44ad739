import { sma } from "../../../feeds/maths/averages";
import type { Column, Study } from "../../../feeds/maths/study";
import { windowSum } from "../../../feeds/maths/windows";
import type { IndicatorDefinition } from "../../definition";
import { INDICATOR_PALETTE } from "../../indicator-options";
import { priceOf } from "../../maths/prices";
import { LEVEL_COLOURS, period, signedLevel, slot } from "../parts";

export const cci: IndicatorDefinition = {
  id: "cci",
  label: "Commodity Channel Index",
  shortName: "CCI",
  category: "momentum",
  description: "Abweichung der typischen Preise vom SMA, normiert.",
  target: "subpane",
  style: "line",
  slots: [slot("cci", "CCI", INDICATOR_PALETTE.orange, 2)],
  params: [period([2, 100], 20)],
  thresholds: [signedLevel(100, LEVEL_COLOURS.high), signedLevel(-100, LEVEL_COLOURS.low)],
  compute: (study, params) => ({ cci: channelIndex(study, priceOf(study, "hlc3"), params.number("period")) }),
};

function channelIndex(study: Study, price: Column, period: number): Column {
  const average = sma(study, price, period);
  return study.column((at) => {
    const mean = average(at);
    if (Number.isNaN(mean)) return mean;
    const deviation = windowSum((index) => Math.abs(price(index) - mean), at, period) / period;
    // If all prices are equal, only a rounding error remains, so return 0 instead of dividing by that error.
    return deviation <= Math.abs(mean) * 1e-12 ? 0 : (price(at) - mean) / (0.015 * deviation);
  });
}
