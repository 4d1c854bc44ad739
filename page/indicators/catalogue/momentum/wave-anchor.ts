import type { Column } from "../../../feeds/maths/study";
import type { IndicatorDefinition } from "../../definition";
import { INDICATOR_PALETTE } from "../../indicator-options";
import { divergenceLines } from "../../maths/divergence-lines";
import { priceOf } from "../../maths/prices";
import { waveTrend } from "../../maths/wave-trend";
import { columns, LEVEL_COLOURS, number, signedLevel, slot, waveParams } from "../parts";

const { blue, red, green } = INDICATOR_PALETTE;
const { high, low, middle } = LEVEL_COLOURS;

/** A divergence line can start only where the indicator's curve is beyond +53 or −53. The pane shows both levels. */
const STRETCHED = 53;

export const waveAnchor: IndicatorDefinition = {
  id: "wellenanker",
  label: "Wellenanker (WaveTrend + Divergenzen)",
  shortName: "Wellenanker",
  category: "momentum",
  description:
    "Wellen-Oszillator (WaveTrend): Kreuzungen ueber +60 / unter -60 = ueberdehnt; Divergenzlinien zeigen, wenn der Kurs ein neues Hoch/Tief macht, die Welle aber nicht mehr.",
  target: "subpane",
  style: "multiline",
  slots: [
    slot("wt1", "Welle", blue, 2),
    slot("wt2", "Signal", green),
    columns("histogram", "Abstand", "rgba(155,135,245,0.45)"),
    slot("divBear", "Divergenz baerisch", red, 2),
    slot("divBull", "Divergenz bullisch", "#16a34a", 2),
  ],
  params: [
    ...waveParams,
    number("pivot", "Pivot-Breite", [2, 20], 1, 5),
    number("maxAbstand", "Max. Abstand (Kerzen)", [10, 300], 1, 60),
  ],
  thresholds: [
    signedLevel(60, high),
    signedLevel(STRETCHED, "rgba(239,68,68,0.25)"),
    signedLevel(0, middle),
    signedLevel(-STRETCHED, "rgba(34,197,94,0.25)"),
    signedLevel(-60, low),
  ],
  compute: (study, params) => {
    const waves = waveTrend(study, priceOf(study, "hlc3"), params);
    const common = {
      wave: waves.wt1,
      width: params.number("pivot"),
      distance: [1, params.number("maxAbstand")],
    } as const;
    return {
      ...waves,
      divBear: divergenceLines(study, {
        ...common,
        between: "highs",
        price: around(study.high, Math.max),
        startsAt: (wave) => wave >= STRETCHED,
      }),
      divBull: divergenceLines(study, {
        ...common,
        between: "lows",
        price: around(study.low, Math.min),
        startsAt: (wave) => wave <= -STRETCHED,
      }),
    };
  },
};

/**
 * Returns the highest or lowest price within two bars of each bar, because the price and the indicator's curve may not
 * turn at the same bar.
 */
const around =
  (price: Column, extreme: (...prices: number[]) => number): Column =>
  (at) =>
    extreme(...[-2, -1, 0, 1, 2].map((step) => price(at + step)).filter(Number.isFinite));
