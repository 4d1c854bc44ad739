import type { IndicatorCategory, IndicatorDefinition } from "../definition";
import { cci } from "./momentum/cci";
import { adx, directionalIndicator } from "./momentum/directional-movement";
import { macd } from "./momentum/macd";
import { momentum } from "./momentum/momentum";
import { rsi } from "./momentum/rsi";
import { squeeze } from "./momentum/squeeze";
import { stochastic } from "./momentum/stochastic";
import { waveAnchor } from "./momentum/wave-anchor";
import { williamsR } from "./momentum/williams-r";
import { ichimoku } from "./trend/ichimoku";
import {
  doubleAverage,
  exponentialAverage,
  hullAverage,
  simpleAverage,
  tripleAverage,
  weightedAverage,
} from "./trend/moving-averages";
import { parabolicSar } from "./trend/parabolic-sar";
import { periodOpens } from "./trend/period-opens";
import { pivotPoints } from "./trend/pivot-points";
import { superTrend } from "./trend/supertrend";
import { averageTrueRange } from "./volatility/average-true-range";
import { bollingerBands, bollingerWidth } from "./volatility/bollinger-bands";
import { donchianChannel, keltnerChannel } from "./volatility/channels";
import { chaikinMoneyFlow, moneyFlowIndex, onBalanceVolume } from "./volume/money-flow";
import { vwap, vwapBands } from "./volume/vwap";
import { waveAnchorVolume } from "./volume/wave-anchor-volume";

export type * from "../definition";

/** All indicators that charts offer, in the order in which the picker lists them. */
export const indicatorCatalogue: readonly IndicatorDefinition[] = [
  simpleAverage,
  exponentialAverage,
  bollingerBands,
  donchianChannel,
  keltnerChannel,
  ichimoku,
  parabolicSar,
  superTrend,
  weightedAverage,
  hullAverage,
  doubleAverage,
  tripleAverage,
  pivotPoints,
  rsi,
  waveAnchor,
  waveAnchorVolume,
  macd,
  stochastic,
  williamsR,
  cci,
  adx,
  directionalIndicator,
  squeeze,
  momentum,
  averageTrueRange,
  bollingerWidth,
  vwap,
  periodOpens,
  onBalanceVolume,
  vwapBands,
  moneyFlowIndex,
  chaikinMoneyFlow,
];

const byId = new Map(indicatorCatalogue.map((definition) => [definition.id, definition]));

export const findIndicatorDef = (id: string): IndicatorDefinition | undefined => byId.get(id);

export const indicatorCategoryLabels: Readonly<Record<IndicatorCategory, string>> = {
  trend: "Trend",
  momentum: "Momentum",
  volatility: "Volatilitaet",
  volume: "Volumen",
};
