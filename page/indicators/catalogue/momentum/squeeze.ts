import { sma } from "../../../feeds/maths/averages";
import type { Column, Study } from "../../../feeds/maths/study";
import type { IndicatorDefinition } from "../../definition";
import { INDICATOR_PALETTE } from "../../indicator-options";
import { bollinger, donchian, keltner } from "../../maths/channels";
import { columnColour } from "../column-colour";
import { columns, LEVEL_COLOURS, level, number, slot } from "../parts";

const { red, cyan } = INDICATOR_PALETTE;

export const squeeze: IndicatorDefinition = {
  id: "ttm_squeeze",
  label: "TTM Squeeze",
  shortName: "TTM",
  category: "momentum",
  description: "Squeeze (BB in KC) + Momentum-Histogramm — erkennt Volatilitaets-Ausbrueche.",
  target: "subpane",
  style: "histogram",
  slots: [
    { ...columns("momentum", "Momentum", cyan, 2), colorable: false },
    { ...slot("squeezeOn", "Squeeze", red, 2), stil: "punkte", colorable: false },
  ],
  params: [
    number("bbPeriod", "BB-Periode", [2, 100], 1, 20),
    number("bbMult", "BB-Std", [0.5, 5], 0.1, 2),
    number("kcPeriod", "KC-Periode", [2, 100], 1, 20),
    number("kcMult", "KC-ATR-Mult", [0.5, 5], 0.1, 1.5),
  ],
  thresholds: [level(0, LEVEL_COLOURS.middle)],
  compute: (study, params) => {
    const length = params.number("kcPeriod");
    const inner = bollinger(study, study.close, params.number("bbPeriod"), params.number("bbMult"));
    const outer = keltner(study, length, length, params.number("kcMult"));
    const isOn = (at: number) => inner.lower(at) > outer.lower(at) && inner.upper(at) < outer.upper(at);

    const middle = donchian(study, length).middle;
    const average = sma(study, study.close, length);
    const distance = study.column((at) => study.close(at) - (middle(at) + average(at)) / 2);
    const momentum = regression(study, distance, length);
    return {
      momentum: { value: momentum, colour: columnColour(momentum, COLOURS) },
      squeezeOn: {
        // Draw a dot on the zero line at each bar for which both channels have values.
        value: (at) => (Number.isNaN(inner.upper(at) + outer.upper(at)) ? Number.NaN : 0),
        colour: (at) => (isOn(at) ? "#ef5350" : "#26a69a"),
      },
    };
  },
};

const COLOURS = {
  risingAbove: "#00E676",
  fallingAbove: "#2E7D32",
  risingBelow: "#EF5350",
  fallingBelow: "#B71C1C",
};

/** For each bar, fits a straight line to the last `period` values, and returns the newest point of that line. */
function regression(study: Study, source: Column, period: number): Column {
  let sumX = 0;
  let sumXX = 0;
  for (let x = 0; x < period; x++) {
    sumX += x;
    sumXX += x * x;
  }
  const spread = period * sumXX - sumX * sumX;
  return study.column((at) => {
    let sumY = 0;
    let sumXY = 0;
    for (let x = 0; x < period; x++) {
      const y = source(at - period + 1 + x);
      sumY += y;
      sumXY += x * y;
    }
    const slope = (period * sumXY - sumX * sumY) / spread;
    return (sumY - slope * sumX) / period + slope * (period - 1);
  });
}
