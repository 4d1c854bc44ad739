import { ema, sinceFirstValue } from "../../../feeds/maths/averages";
import type { Column } from "../../../feeds/maths/study";
import type { IndicatorDefinition } from "../../definition";
import { INDICATOR_COLOURS } from "../../indicator-options";
import { columnColour } from "../column-colour";
import { columns, LEVEL_COLOURS, level, number, priceSource, slot, sourceOf } from "../parts";

export const macd: IndicatorDefinition = {
  id: "macd",
  label: "MACD",
  shortName: "MACD",
  category: "momentum",
  description: "Differenz zweier EMAs + Signal-Linie + Histogramm.",
  target: "subpane",
  style: "multiline",
  slots: [
    slot("macd", "MACD", INDICATOR_COLOURS.macd),
    slot("signal", "Signal", INDICATOR_COLOURS.signal),
    { ...columns("histogram", "Histogram", "#26A69A"), colorable: false },
  ],
  params: [
    number("fast", "Fast", [2, 100], 1, 12),
    number("slow", "Slow", [4, 200], 1, 26),
    number("signal", "Signal", [2, 50], 1, 9),
    priceSource,
  ],
  thresholds: [level(0, LEVEL_COLOURS.inner, "durchgezogen")],
  compute: (study, params) => {
    const source = sourceOf(study, params);
    const fast = ema(study, source, params.number("fast"));
    const slow = ema(study, source, params.number("slow"));
    const difference: Column = (at) => fast(at) - slow(at);
    const signal = ema(study, difference, params.number("signal"), sinceFirstValue(study, difference));
    const histogram: Column = (at) => difference(at) - signal(at);
    return { macd: difference, signal, histogram: { value: histogram, colour: columnColour(histogram, COLOURS) } };
  },
};

const COLOURS = {
  risingAbove: "#26A69A",
  fallingAbove: "#B2DFDB",
  risingBelow: "#FFCDD2",
  fallingBelow: "#FF5252",
};
