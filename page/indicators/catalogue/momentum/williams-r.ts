import { highest, lowest } from "../../../feeds/maths/windows";
import type { IndicatorDefinition } from "../../definition";
import { INDICATOR_PALETTE } from "../../indicator-options";
import { LEVEL_COLOURS, level, period, slot } from "../parts";

export const williamsR: IndicatorDefinition = {
  id: "williams_r",
  label: "Williams %R",
  shortName: "W%R",
  category: "momentum",
  description: "Inverser Stochastic, Bereich -100..0.",
  target: "subpane",
  style: "line",
  slots: [slot("wr", "%R", INDICATOR_PALETTE.cyan, 2)],
  params: [period([2, 100], 14)],
  thresholds: [level(-20, LEVEL_COLOURS.high), level(-80, LEVEL_COLOURS.low)],
  compute: (study, params) => {
    const high = highest(study, study.high, params.number("period"));
    const low = lowest(study, study.low, params.number("period"));
    const wr = (at: number) => {
      const range = high(at) - low(at);
      return range === 0 ? -50 : ((study.close(at) - high(at)) / range) * 100;
    };
    return { wr };
  },
};
