import { type Column, NONE } from "../../../feeds/maths/study";
import type { IndicatorDefinition } from "../../definition";
import { INDICATOR_COLOURS } from "../../indicator-options";
import { anchoredVwap } from "../../vwap/anchored-vwap";
import { flag, number, slot, vwapAnchor } from "../parts";

const colour = INDICATOR_COLOURS;

export const vwap: IndicatorDefinition = {
  id: "vwap",
  label: "Volume Weighted Average Price",
  shortName: "VWAP",
  category: "volume",
  description: "Volumen-gewichteter Durchschnittspreis. Der Anker legt fest, ab wann gerechnet wird.",
  target: "overlay",
  style: "line",
  slots: [slot("vwap", "VWAP", colour.vwap)],
  params: [vwapAnchor],
  compute: (study, params) => ({ vwap: anchoredVwap(study, params).average }),
};

export const vwapBands: IndicatorDefinition = {
  id: "vwap_bands",
  label: "VWAP mit Baendern",
  shortName: "VWAPB",
  category: "volume",
  description: "VWAP plus/minus N Standardabweichungen, beginnt jeden Tag neu (wie in Charts ueblich).",
  target: "overlay",
  style: "multiline",
  slots: [
    slot("upper", "Oberes Band", colour.vwapBand),
    slot("vwap", "VWAP", colour.vwap),
    slot("lower", "Unteres Band", colour.vwapBand),
    slot("upper2", "Oberes Band 2", colour.vwapBand2),
    slot("lower2", "Unteres Band 2", colour.vwapBand2),
    slot("upper3", "Oberes Band 3", colour.vwapBand3),
    slot("lower3", "Unteres Band 3", colour.vwapBand3),
  ],
  params: [
    number("mult", "Std-Abw", [0.5, 5], 0.1, 1),
    vwapAnchor,
    flag("band2", "Band 2 anzeigen"),
    number("mult2", "Band 2 Std-Abw", [0.5, 6], 0.1, 2),
    flag("band3", "Band 3 anzeigen"),
    number("mult3", "Band 3 Std-Abw", [0.5, 8], 0.1, 3),
  ],
  fuellungen: [
    { oben: "upper", unten: "lower", farbe: "rgba(76,175,80,0.05)" },
    { oben: "upper2", unten: "lower2", farbe: "rgba(128,128,0,0.05)" },
    { oben: "upper3", unten: "lower3", farbe: "rgba(0,128,128,0.05)" },
  ],
  compute: (study, params) => {
    const { average, deviation } = anchoredVwap(study, params);
    const band = (factor: number, isOn = true): Column => (isOn ? (at) => average(at) + factor * deviation(at) : NONE);
    const [first, second, third] = [params.number("mult"), params.number("mult2"), params.number("mult3")];
    return {
      upper: band(first),
      vwap: average,
      lower: band(-first),
      upper2: band(second, params.flag("band2")),
      lower2: band(-second, params.flag("band2")),
      upper3: band(third, params.flag("band3")),
      lower3: band(-third, params.flag("band3")),
    };
  },
};
