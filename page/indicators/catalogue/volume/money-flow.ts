import type { Column, Study } from "../../../feeds/maths/study";
import { windowSum } from "../../../feeds/maths/windows";
import type { IndicatorDefinition } from "../../definition";
import { INDICATOR_PALETTE } from "../../indicator-options";
import { priceOf } from "../../maths/prices";
import { strengthIndex } from "../../maths/strength-index";
import { LEVEL_COLOURS, level, period, slot } from "../parts";

const { green, orange, violet } = INDICATOR_PALETTE;

export const onBalanceVolume: IndicatorDefinition = {
  id: "obv",
  label: "On Balance Volume",
  shortName: "OBV",
  category: "volume",
  description: "Kumuliertes Volumen je nach Schlusskurs-Richtung.",
  target: "subpane",
  style: "line",
  slots: [slot("obv", "OBV", violet, 2)],
  params: [],
  compute: (study) => {
    const direction: Column = (at) => Math.sign(study.close(at) - study.close(at - 1)) || 0;
    return { obv: study.column((at, own) => (own(at - 1) || 0) + direction(at) * study.volume(at)) };
  },
};

export const moneyFlowIndex: IndicatorDefinition = {
  id: "mfi",
  label: "Money Flow Index",
  shortName: "MFI",
  category: "volume",
  description: "Volumengewichteter RSI (0-100). >80 ueberkauft, <20 ueberverkauft.",
  target: "subpane",
  style: "line",
  slots: [slot("mfi", "MFI", green, 2)],
  params: [period([2, 100], 14)],
  thresholds: [level(80, LEVEL_COLOURS.high), level(20, LEVEL_COLOURS.low)],
  compute: (study, params) => ({ mfi: flowStrength(study, params.number("period")) }),
};

export const chaikinMoneyFlow: IndicatorDefinition = {
  id: "cmf",
  label: "Chaikin Money Flow",
  shortName: "CMF",
  category: "volume",
  description: "Kauf-/Verkaufsdruck aus Position und Volumen (-1..+1).",
  target: "subpane",
  style: "line",
  slots: [slot("cmf", "CMF", orange, 2)],
  params: [period([2, 100], 20)],
  thresholds: [level(0, LEVEL_COLOURS.middle)],
  compute: (study, params) => {
    const length = params.number("period");
    const flow = study.price(({ high, low, close, volume = 0 }) =>
      high === low ? 0 : ((close - low - (high - close)) / (high - low)) * volume,
    );
    const share = (at: number) => {
      const volume = windowSum(study.volume, at, length);
      return volume === 0 ? 0 : windowSum(flow, at, length) / volume;
    };
    return { cmf: study.column(share) };
  },
};

/** Compares the money traded in rising bars with that in falling bars: 100 if all bars rose, 0 if all fell. */
function flowStrength(study: Study, period: number): Column {
  const price = priceOf(study, "hlc3");
  // Take the direction from the change of the price, not from the sign of the flow, because prices can be negative.
  const flow = (way: 1 | -1) =>
    study.column((at) => {
      const change = price(at) - price(at - 1);
      if (Number.isNaN(change)) return change;
      return change * way > 0 ? price(at) * study.volume(at) : 0;
    });
  const [rising, falling] = [flow(1), flow(-1)];
  return study.column((at) => strengthIndex(windowSum(rising, at, period), windowSum(falling, at, period)));
}
