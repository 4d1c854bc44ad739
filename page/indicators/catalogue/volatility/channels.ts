import type { IndicatorDefinition } from "../../definition";
import { INDICATOR_PALETTE } from "../../indicator-options";
import { donchian, keltner } from "../../maths/channels";
import { number, period, slot } from "../parts";

const { gold, red, green, violet, orange } = INDICATOR_PALETTE;

export const donchianChannel: IndicatorDefinition = {
  id: "donchian",
  label: "Donchian Channel",
  shortName: "DC",
  category: "trend",
  description: "Hoechstes Hoch und tiefstes Tief der letzten n Perioden.",
  target: "overlay",
  style: "multiline",
  slots: [slot("upper", "Upper", green), slot("middle", "Middle", violet), slot("lower", "Lower", red)],
  params: [period([2, 200], 20)],
  compute: (study, params) => ({ ...donchian(study, params.number("period")) }),
};

export const keltnerChannel: IndicatorDefinition = {
  id: "keltner",
  label: "Keltner Channel",
  shortName: "KC",
  category: "trend",
  description: "EMA mit Bands +/- N*ATR.",
  target: "overlay",
  style: "multiline",
  slots: [slot("upper", "Upper", orange), slot("middle", "Middle", gold), slot("lower", "Lower", orange)],
  params: [
    number("period", "EMA-Periode", [2, 200], 1, 20),
    number("atrPeriod", "ATR-Periode", [2, 100], 1, 10),
    number("mult", "ATR-Mult", [0.5, 5], 0.1, 2),
  ],
  compute: (study, params) => ({
    ...keltner(study, params.number("period"), params.number("atrPeriod"), params.number("mult")),
  }),
};
