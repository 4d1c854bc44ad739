import type { Study } from "../../../feeds/maths/study";
import type { IndicatorDefinition, IndicatorParams } from "../../definition";
import { INDICATOR_COLOURS, INDICATOR_PALETTE } from "../../indicator-options";
import { bollinger } from "../../maths/channels";
import { number, period, priceSource, slot, sourceOf } from "../parts";

const colour = INDICATOR_COLOURS;

const params = [period([2, 200], 20), number("mult", "Std-Abw", [0.5, 5], 0.1, 2), priceSource];

const bandsOf = (study: Study, own: IndicatorParams) =>
  bollinger(study, sourceOf(study, own), own.number("period"), own.number("mult"));

export const bollingerBands: IndicatorDefinition = {
  id: "bb",
  label: "Bollinger Bands",
  shortName: "BB",
  category: "trend",
  description: "Mittellinie (SMA) plus +/- N Standardabweichungen.",
  target: "overlay",
  style: "multiline",
  slots: [
    slot("upper", "Upper", colour.bbBand),
    slot("middle", "Middle", colour.bbBasis),
    slot("lower", "Lower", colour.bbLower),
  ],
  params,
  fuellungen: [{ oben: "upper", unten: "lower", farbe: "rgba(33,150,243,0.05)" }],
  compute: (study, own) => ({ ...bandsOf(study, own) }),
};

export const bollingerWidth: IndicatorDefinition = {
  id: "bbw",
  label: "Bollinger Band Width",
  shortName: "BBW",
  category: "volatility",
  description: "(Upper - Lower) / Middle — Volatilitaets-Index.",
  target: "subpane",
  style: "line",
  slots: [slot("bbw", "BBW", INDICATOR_PALETTE.cyan, 2)],
  params,
  compute: (study, own) => {
    const { upper, middle, lower } = bandsOf(study, own);
    return { bbw: (at) => (upper(at) - lower(at)) / (middle(at) || Number.NaN) };
  },
};
