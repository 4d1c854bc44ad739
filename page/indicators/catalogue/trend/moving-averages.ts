import { dema, ema, hma, sma, tema, wma } from "../../../feeds/maths/averages";
import type { Column, Study } from "../../../feeds/maths/study";
import type { IndicatorDefinition } from "../../definition";
import { INDICATOR_PALETTE } from "../../indicator-options";
import { period, priceSource, slot, sourceOf } from "../parts";

const { gold, blue, green, cyan, orange, pink } = INDICATOR_PALETTE;

type Average = (study: Study, source: Column, period: number) => Column;

/** Returns the definition of a moving average. All have the same parameters, but different `average` functions. */
function movingAverage(
  id: string,
  average: Average,
  [label, color, description]: readonly [label: string, color: string, description: string],
  shortest: 1 | 2,
): IndicatorDefinition {
  const shortName = id.toUpperCase();
  return {
    id,
    label,
    shortName,
    category: "trend",
    description,
    target: "overlay",
    style: "line",
    multipleAllowed: true,
    slots: [slot(id, shortName, color, 2)],
    params: [period([shortest, 500], 20), priceSource],
    compute: (study, params) => ({ [id]: average(study, sourceOf(study, params), params.number("period")) }),
  };
}

export const simpleAverage = movingAverage(
  "sma",
  sma,
  ["Simple Moving Average", blue, "Einfacher gleitender Durchschnitt der letzten n Perioden."],
  1,
);

export const exponentialAverage = movingAverage(
  "ema",
  ema,
  ["Exponential Moving Average", gold, "Gleitender Durchschnitt mit hoeherer Gewichtung neuer Kerzen."],
  1,
);

export const weightedAverage = movingAverage(
  "wma",
  wma,
  ["Weighted Moving Average", cyan, "Gewichteter Durchschnitt — neuere Kerzen zaehlen linear staerker."],
  1,
);

export const hullAverage = movingAverage(
  "hma",
  hma,
  ["Hull Moving Average", pink, "Sehr reaktionsschneller, geglaetteter MA (Hull-Formel)."],
  2,
);

export const doubleAverage = movingAverage(
  "dema",
  dema,
  ["Double EMA", green, "Doppelte EMA — reduziert die typische EMA-Verzoegerung."],
  2,
);

export const tripleAverage = movingAverage(
  "tema",
  tema,
  ["Triple EMA", orange, "Dreifache EMA — noch geringere Verzoegerung als DEMA."],
  2,
);
