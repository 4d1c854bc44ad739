import type { IndicatorDefinition } from "../../definition";
import { INDICATOR_PALETTE } from "../../indicator-options";
import { atr } from "../../maths/channels";
import { period, slot } from "../parts";

export const averageTrueRange: IndicatorDefinition = {
  id: "atr",
  label: "Average True Range",
  shortName: "ATR",
  category: "volatility",
  description: "Wilder-geglaettete True-Range — misst Volatilitaet.",
  target: "subpane",
  style: "line",
  slots: [slot("atr", "ATR", INDICATOR_PALETTE.orange, 2)],
  params: [period([2, 100], 14)],
  compute: (study, params) => ({ atr: atr(study, params.number("period")) }),
};
