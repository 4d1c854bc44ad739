import {
  ADX,
  ATR,
  BollingerBands,
  BollingerBandsWidth,
  CCI,
  CMF,
  DEMA,
  DonchianChannels,
  EMA,
  HMA,
  IchimokuCloud,
  KeltnerChannels,
  MACD,
  MFI,
  MOM,
  OBV,
  RSI,
  SMA,
  StochasticOscillator,
  SuperTrend,
  TEMA,
  TTMSqueeze,
  VWAP,
  WaveTrend,
  WilliamsR,
  WMA,
} from "trading-signals";
import { expect, test } from "vitest";
import { isRecord } from "../../../src/page-api/is-record";
import { runIndicator } from "./run-indicator";
import { testBars } from "./test-bars";

const bars = testBars(900).map((bar) => ({ ...bar, volume: bar.volume ?? 0 }));
type Bar = (typeof bars)[number];

const overCloses = <R>(indicator: { update(price: number, replace: boolean): R }) =>
  bars.map(({ close }) => indicator.update(close, false));
const overBars = <R>(indicator: { update(bar: Bar, replace: boolean): R }) =>
  bars.map((bar) => indicator.update(bar, false));

const bollinger = () => new BollingerBands(20, 2);

const adx = new ADX(14);
const directions = bars.map((bar) => {
  const strength = adx.update(bar, false);
  return { adx: strength, plusDI: (adx.pdi ?? 0) * 100, minusDI: (adx.mdi ?? 0) * 100 };
});

let bought = 0;
const boughtSoFar = bars.map(({ open, high, low, close, volume }) => {
  bought += (volume * (close - open)) / (high - low);
  return { high: bought, low: bought, close: bought };
});
const waveOfVolume = new WaveTrend();

let session = new VWAP();
const dailyVwap = bars.map((bar, at) => {
  if (bar.time % 86_400 === 0 || at === 0) session = new VWAP();
  return session.update(bar, false);
});

/** The values that the package `trading-signals` calculates. A single number belongs to the first slot. */
const INDEPENDENT: [defId: string, values: readonly unknown[], params?: Record<string, number | string>][] = [
  ["sma", overCloses(new SMA(20))],
  ["ema", overCloses(new EMA(20))],
  ["wma", overCloses(new WMA(20))],
  ["hma", overCloses(new HMA(20))],
  ["dema", overCloses(new DEMA(20))],
  ["tema", overCloses(new TEMA(20))],
  ["bb", overCloses(bollinger())],
  ["bbw", overCloses(new BollingerBandsWidth(bollinger()))],
  ["donchian", overBars(new DonchianChannels(20))],
  ["keltner", overBars(new KeltnerChannels())],
  [
    "ichimoku",
    overBars(new IchimokuCloud()).map(
      (cloud) => cloud && { tenkan: cloud.conversion, kijun: cloud.base, senkouA: cloud.spanA, senkouB: cloud.spanB },
    ),
    { displacement: 1 },
  ],
  [
    "supertrend",
    overBars(new SuperTrend()).map((line) =>
      line?.trend === "BULLISH" ? { up: line.supertrend, down: null } : { up: null, down: line?.supertrend },
    ),
  ],
  ["rsi", overCloses(new RSI(14))],
  ["wellenanker", overBars(new WaveTrend())],
  ["wellenankerVolumen", boughtSoFar.map((bar) => waveOfVolume.update(bar, false))],
  ["macd", overCloses(new MACD(new EMA(12), new EMA(26), new EMA(9)))],
  [
    "stochastic",
    overBars(new StochasticOscillator({ kPeriod: 14, dPeriod: 3, kSlowingPeriod: 1 })).map(
      (result) => result && { k: result.stochK, d: result.stochD },
    ),
  ],
  ["williams_r", overBars(new WilliamsR(14))],
  ["cci", overBars(new CCI(20))],
  ["adx", directions],
  ["di", directions],
  ["ttm_squeeze", overBars(new TTMSqueeze())],
  ["momentum", overCloses(new MOM(10))],
  ["atr", overBars(new ATR(14))],
  ["vwap", dailyVwap],
  ["vwap", overBars(new VWAP()), { anker: "gesamt" }],
  ["obv", overBars(new OBV(2))],
  ["mfi", overBars(new MFI(14))],
  ["cmf", overBars(new CMF(20))],
];

/** The first bar to compare. Some averages of the package start with another value, whose effect has faded by then. */
const SETTLED = 700;

test.each(INDEPENDENT)("%s has the same values as in the package trading-signals", (defId, values, params = {}) => {
  const { slots } = runIndicator({ defId, params }, bars);
  let compared = 0;
  for (let at = SETTLED; at < bars.length; at++) {
    const expected = values[at];
    for (const [place, { slot, output }] of slots.entries()) {
      const other = isRecord(expected) ? expected[slot] : place === 0 ? expected : undefined;
      if (other === undefined) continue;
      const close = typeof other === "number" ? expect.closeTo(other, 6) : Number.NaN;
      expect(output.value(at), `${slot} of bar ${at}`).toEqual(close);
      compared++;
    }
  }
  expect(compared).toBeGreaterThan(0);
});
