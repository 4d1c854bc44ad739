import type { PriceProcess } from "../../market";
import { hashText, Noise } from "../../market/noise";

const TIMEFRAMES: Record<number, string> = {
  60: "M1",
  300: "M5",
  900: "M15",
  1800: "M30",
  3600: "H1",
  14400: "H4",
  86400: "D1",
};

/**
 * Returns simulated liquidations during large candles: of long positions if the price fell, otherwise of short
 * ones. Some have a second, smaller part.
 */
export function liquidationsOf(market: PriceProcess, symbol: string, step: number, hours: number) {
  const noise = new Noise(hashText(symbol, market.seed));
  const bars = market.bars(symbol, TIMEFRAMES[step] ?? "H1", Math.ceil((hours * 3600) / step));
  return bars.flatMap(([t, open, high, low, close]) => {
    const share = Math.abs(close - open) / open;
    const chance = noise.at(90, t).uniform();
    if (share * Math.sqrt(86_400 / step) < 0.02 + 0.02 * chance) return [];
    const isFall = close < open;
    const usd = Math.round(share * 4e7 * (0.3 + noise.uniform()));
    const bubble = { t, seite: isFall ? "long" : "short", usd, p: isFall ? (low + close) / 2 : (high + close) / 2 };
    const second = { ...bubble, t: t + Math.floor(step / 2), usd: Math.round(usd / 3), p: isFall ? low : high };
    return chance < 0.5 ? [bubble, second] : [bubble];
  });
}
