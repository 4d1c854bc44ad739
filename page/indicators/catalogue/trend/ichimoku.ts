import type { IndicatorDefinition } from "../../definition";
import { INDICATOR_COLOURS } from "../../indicator-options";
import { donchian } from "../../maths/channels";
import { number, slot } from "../parts";

const colour = INDICATOR_COLOURS;

export const ichimoku: IndicatorDefinition = {
  id: "ichimoku",
  label: "Ichimoku Cloud",
  shortName: "ICH",
  category: "trend",
  description: "Tenkan, Kijun, Cloud (Senkou A/B), Chikou — Multi-Linien-System.",
  target: "overlay",
  style: "cloud",
  slots: [
    slot("tenkan", "Tenkan", colour.ichTenkan),
    slot("kijun", "Kijun", colour.ichKijun),
    slot("senkouA", "Senkou A", colour.ichA),
    slot("senkouB", "Senkou B", colour.ichB),
    slot("chikou", "Chikou", colour.ichChikou),
  ],
  params: [
    number("tenkanPeriod", "Tenkan", [2, 100], 1, 9),
    number("kijunPeriod", "Kijun", [2, 200], 1, 26),
    number("senkouBPeriod", "Senkou B", [2, 300], 1, 52),
    number("displacement", "Verschiebung", [1, 200], 1, 26),
  ],
  fuellungen: [
    { oben: "senkouA", unten: "senkouB", farbe: "rgba(67,160,71,0.1)", farbeUmgekehrt: "rgba(244,67,54,0.1)" },
  ],
  compute: (study, params) => {
    const middle = (period: string) => donchian(study, params.number(period)).middle;
    const tenkan = middle("tenkanPeriod");
    const kijun = middle("kijunPeriod");
    // By convention, a displacement of 26 counts the current bar too, so the lines move by only 25 bars.
    const shift = Math.max(0, Math.round(params.number("displacement")) - 1);
    return {
      tenkan,
      kijun,
      senkouA: { value: (at) => (tenkan(at) + kijun(at)) / 2, shift },
      senkouB: { value: middle("senkouBPeriod"), shift },
      chikou: { value: study.close, shift: -shift },
    };
  },
};
