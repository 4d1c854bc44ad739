import type { Column, Study } from "../../../feeds/maths/study";
import { highest, lowest, windowSum } from "../../../feeds/maths/windows";
import type { IndicatorDefinition } from "../../definition";
import { INDICATOR_COLOURS } from "../../indicator-options";
import { LEVEL_COLOURS, level, number, slot } from "../parts";

const { outer, inner } = LEVEL_COLOURS;

export const stochastic: IndicatorDefinition = {
  id: "stochastic",
  label: "Stochastic Oscillator",
  shortName: "STO",
  category: "momentum",
  description: "%K und %D — 0-100, Overbought/Oversold 80/20.",
  target: "subpane",
  style: "multiline",
  slots: [slot("k", "%K", INDICATOR_COLOURS.stochK), slot("d", "%D", INDICATOR_COLOURS.stochD)],
  params: [
    number("kPeriod", "%K", [2, 100], 1, 14),
    number("dPeriod", "%D", [1, 50], 1, 3),
    number("smoothing", "Smooth", [1, 50], 1, 1),
  ],
  thresholds: [level(80, outer, "gestrichelt"), level(50, inner, "gepunktet"), level(20, outer, "gestrichelt")],
  fuellungen: [{ oben: 80, unten: 20, farbe: "rgba(33,150,243,0.1)" }],
  festerBereich: { min: 0, max: 100 },
  compute: (study, params) => {
    const k = mean(study, placeInRange(study, params.number("kPeriod")), params.number("smoothing"));
    return { k, d: mean(study, k, params.number("dPeriod")) };
  },
};

/** Returns where the close lies within the last `period` bars: 0 at their lowest low, 100 at their highest high. */
function placeInRange(study: Study, period: number): Column {
  const high = highest(study, study.high, period);
  const low = lowest(study, study.low, period);
  return (at) => {
    const range = high(at) - low(at);
    return range === 0 ? 50 : ((study.close(at) - low(at)) / range) * 100;
  };
}

const mean = (study: Study, source: Column, period: number): Column =>
  study.column((at) => windowSum(source, at, period) / period);
