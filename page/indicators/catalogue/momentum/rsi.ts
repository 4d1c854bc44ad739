import { sinceFirstValue, sma, wilderAverage } from "../../../feeds/maths/averages";
import { type Column, NONE, type Study } from "../../../feeds/maths/study";
import type { IndicatorDefinition } from "../../definition";
import { INDICATOR_COLOURS } from "../../indicator-options";
import { divergenceLines } from "../../maths/divergence-lines";
import { strengthIndex } from "../../maths/strength-index";
import { flag, LEVEL_COLOURS, level, number, period, priceSource, slot, sourceOf } from "../parts";

const colour = INDICATOR_COLOURS;
const { outer, inner } = LEVEL_COLOURS;

export const rsi: IndicatorDefinition = {
  id: "rsi",
  label: "Relative Strength Index",
  shortName: "RSI",
  category: "momentum",
  description: "Oszillator 0-100. >70 ueberkauft, <30 ueberverkauft.",
  target: "subpane",
  style: "line",
  slots: [
    slot("rsi", "RSI", colour.rsi),
    slot("ma", "RSI-Durchschnitt", colour.rsiMa),
    slot("divBull", "Divergenz bullisch", colour.stUp, 2),
    slot("divBear", "Divergenz baerisch", colour.stDown, 2),
  ],
  params: [
    period([2, 100], 14),
    priceSource,
    number("maLength", "Durchschnitt", [1, 200], 1, 14),
    flag("divergenz", "Divergenzen anzeigen"),
  ],
  thresholds: [level(70, outer, "gestrichelt"), level(50, inner, "gepunktet"), level(30, outer, "gestrichelt")],
  fuellungen: [{ oben: 70, unten: 30, farbe: "rgba(126,87,194,0.1)" }],
  festerBereich: { min: 0, max: 100 },
  beschriftet: {
    slots: ["divBull", "divBear"],
    text: { divBull: "Bull", divBear: "Bear" },
    ohnePreis: true,
    amEnde: true,
  },
  compute: (study, params) => {
    const wave = relativeStrength(study, sourceOf(study, params), params.number("period"));
    const lines = (between: "highs" | "lows", price: Column) =>
      params.flag("divergenz") ? divergenceLines(study, { between, wave, price, width: 5, distance: [6, 61] }) : NONE;
    return {
      rsi: wave,
      ma: sma(study, wave, params.number("maLength"), sinceFirstValue(study, wave)),
      divBull: lines("lows", study.low),
      divBear: lines("highs", study.high),
    };
  },
};

function relativeStrength(study: Study, source: Column, period: number): Column {
  const change: Column = (at) => (source(at) || 0) - (source(at - 1) || 0);
  // Start with the second bar (index 1), because the first bar has no earlier price to compare with.
  const gain = wilderAverage(study, (at) => Math.max(change(at), 0), period, 1);
  const loss = wilderAverage(study, (at) => Math.max(-change(at), 0), period, 1);
  return study.column((at) => strengthIndex(gain(at), loss(at)));
}
