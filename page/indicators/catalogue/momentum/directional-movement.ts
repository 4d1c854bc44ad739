import { wilderAverage } from "../../../feeds/maths/averages";
import type { Column, Study } from "../../../feeds/maths/study";
import type { IndicatorDefinition } from "../../definition";
import { INDICATOR_PALETTE } from "../../indicator-options";
import { trueRange } from "../../maths/channels";
import { LEVEL_COLOURS, level, period, slot } from "../parts";

const { gold, red, green } = INDICATOR_PALETTE;

const shared = {
  category: "momentum",
  target: "subpane",
  style: "multiline",
  params: [period([2, 100], 14)],
  thresholds: [level(25, LEVEL_COLOURS.middle)],
} as const;

export const adx: IndicatorDefinition = {
  ...shared,
  id: "adx",
  label: "Average Directional Index",
  shortName: "ADX",
  description: "Trend-Staerke (ADX) plus DI+ / DI-.",
  slots: [slot("adx", "ADX", gold, 2), slot("plusDI", "DI+", green), slot("minusDI", "DI-", red)],
  compute: (study, params) => {
    const length = params.number("period");
    const { plusDI, minusDI } = directions(study, length);
    const imbalance: Column = (at) => {
      const sum = plusDI(at) + minusDI(at);
      return sum === 0 ? 0 : (Math.abs(plusDI(at) - minusDI(at)) / sum) * 100;
    };
    return { adx: wilderAverage(study, imbalance, length, length), plusDI, minusDI };
  },
};

export const directionalIndicator: IndicatorDefinition = {
  ...shared,
  id: "di",
  label: "Directional Indicator (DI+/DI−)",
  shortName: "DI",
  description: "DI+ und DI− nach Wilder — Richtungsstaerke ohne den ADX-Balken.",
  slots: [slot("plusDI", "DI+", green, 2), slot("minusDI", "DI-", red, 2)],
  compute: (study, params) => directions(study, params.number("period")),
};

/** Returns DI+ and DI−: the upward and the downward movement, each in percent of the true range. */
function directions(study: Study, period: number) {
  const up: Column = (at) => study.high(at) - study.high(at - 1);
  const down: Column = (at) => study.low(at - 1) - study.low(at);
  // Start with the second bar (index 1), because the first bar has no earlier bar to compare with.
  const average = (source: Column) => wilderAverage(study, source, period, 1);
  const all = average(trueRange(study));
  const share = (movement: Column): Column => {
    const part = average(movement);
    return (at) => (all(at) === 0 ? 0 : (part(at) / all(at)) * 100);
  };
  return {
    plusDI: share((at) => (up(at) > down(at) && up(at) > 0 ? up(at) : 0)),
    minusDI: share((at) => (down(at) > up(at) && down(at) > 0 ? down(at) : 0)),
  };
}
