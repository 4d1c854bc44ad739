import type { Column, Study } from "../../../feeds/maths/study";
import type { IndicatorDefinition } from "../../definition";
import { INDICATOR_COLOURS } from "../../indicator-options";
import { atr } from "../../maths/channels";
import { number, slot } from "../parts";

const colour = INDICATOR_COLOURS;

export const superTrend: IndicatorDefinition = {
  id: "supertrend",
  label: "SuperTrend",
  shortName: "ST",
  category: "trend",
  description: "ATR-basierter Trend-Indikator: gruen unter dem Preis (Aufwaertstrend), rot darueber.",
  target: "overlay",
  style: "line",
  slots: [
    slot("up", "Aufwaerts", colour.stUp),
    slot("down", "Abwaerts", colour.stDown),
    // An invisible line through the middle of the candles. The coloured areas lie between this line and the SuperTrend.
    { ...slot("mitte", "Kerzenmitte", "rgba(0,0,0,0)"), colorable: false },
  ],
  params: [number("period", "ATR-Periode", [2, 100], 1, 10), number("mult", "Multiplikator", [0.5, 10], 0.1, 3)],
  fuellungen: [
    { oben: "up", unten: "mitte", farbe: "rgba(76,175,80,0.1)" },
    { oben: "down", unten: "mitte", farbe: "rgba(255,82,82,0.1)" },
  ],
  compute: (study, params) => {
    const { upper, lower, isUp } = trailingBands(study, params.number("period"), params.number("mult"));
    const middle = study.price((bar) => (bar.open + bar.close) / 2);
    return {
      up: (at) => (isUp(at) === 1 ? lower(at) : Number.NaN),
      down: (at) => (isUp(at) === 0 ? upper(at) : Number.NaN),
      mitte: (at) => (Number.isNaN(isUp(at)) ? Number.NaN : middle(at)),
    };
  },
};

/** Returns a lower band that only rises and an upper band that only falls, until a close breaks through the band. */
function trailingBands(study: Study, period: number, factor: number) {
  const { high, low, close } = study;
  const range = atr(study, period);
  const edge = (at: number, side: 1 | -1) => (high(at) + low(at)) / 2 + side * factor * range(at);
  const lower = study.column((at, own) => {
    const [fresh, last] = [edge(at, -1), own(at - 1) || 0];
    return fresh > last || close(at - 1) < last || Number.isNaN(fresh) ? fresh : last;
  });
  const upper = study.column((at, own) => {
    const [fresh, last] = [edge(at, 1), own(at - 1) || 0];
    return fresh < last || close(at - 1) > last || Number.isNaN(fresh) ? fresh : last;
  });
  const isUp: Column = study.column((at, own) => {
    if (Number.isNaN(range(at))) return Number.NaN;
    // The first bar with a band has no earlier trend to continue. By convention, its trend is falling.
    if (Number.isNaN(range(at - 1))) return 0;
    const wasUp = own(at - 1) === 1 && lower(at - 1) !== upper(at - 1);
    return wasUp ? Number(!(close(at) < lower(at))) : Number(close(at) > upper(at));
  });
  return { upper, lower, isUp };
}
