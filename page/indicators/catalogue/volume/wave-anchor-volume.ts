import type { Column, Study } from "../../../feeds/maths/study";
import type { IndicatorDefinition } from "../../definition";
import { INDICATOR_PALETTE } from "../../indicator-options";
import { waveTrend } from "../../maths/wave-trend";
import { getTakerBuyData, takerDelta } from "../../pressure/taker-buy-data";
import { choice, columns, LEVEL_COLOURS, signedLevel, slot, waveParams } from "../parts";

const { cyan, orange } = INDICATOR_PALETTE;
const { high, low, middle } = LEVEL_COLOURS;

export const waveAnchorVolume: IndicatorDefinition = {
  id: "wellenankerVolumen",
  label: "Wellenanker-Volumen (WaveTrend auf Kaeufer-Delta)",
  shortName: "Wellenanker-Vol",
  category: "volume",
  description:
    "Wie der Wellenanker, aber auf dem kumulierten Kaeufer-minus-Verkaeufer-Volumen statt auf dem Kurs: ueber +60 = Kaufdruck ueberdehnt, unter -60 = Verkaufsdruck ueberdehnt. Echtes Delta je Kerze von Binance-Spot (gleicher Coin), fehlende Werte werden aus der Kerzenform genaehert.",
  target: "subpane",
  style: "multiline",
  slots: [
    slot("wt1", "Welle", orange, 2),
    slot("wt2", "Signal", cyan),
    columns("histogram", "Abstand", "rgba(251,146,60,0.45)"),
  ],
  params: [
    ...waveParams,
    choice("delta", "Delta-Quelle", [
      { value: "auto", label: "Echt (Binance) + Naeherung" },
      { value: "naeherung", label: "Nur Naeherung (Kerzenform)" },
    ]),
  ],
  thresholds: [signedLevel(60, high), signedLevel(0, middle), signedLevel(-60, low)],
  compute: (study, params) => {
    const delta = buyersDelta(study, params.choice("delta") === "auto");
    const total = study.column((at, own) => (own(at - 1) || 0) + delta(at));
    return waveTrend(study, total, params);
  },
};

/**
 * Returns the volume bought minus the volume sold. Estimates both from the bar's shape if the exchange's numbers are
 * missing, or if `isCounted` is false.
 */
function buyersDelta(study: Study, isCounted: boolean): Column {
  const { context, high, low, volume } = study;
  const counted = study.ask(() =>
    isCounted && context ? getTakerBuyData(context.symbol, context.timeframe, study.bars, context.barsAhead) : null,
  );
  const body = study.price((bar) => bar.close - bar.open);
  return (at) => {
    const traded = counted?.get(study.bars[at]?.time ?? 0);
    if (traded) return takerDelta(traded.volume, traded.takerBuy);
    const range = high(at) - low(at);
    return volume(at) > 0 && range > 0 ? (volume(at) * body(at)) / range : 0;
  };
}
