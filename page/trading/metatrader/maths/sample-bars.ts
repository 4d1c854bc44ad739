import type { BidAsk } from "../../../state/prices/ticks-normalize";
import { timeframeSeconds } from "../../../state/prices/timeframes";
import type { Candle } from "../../../state/types";
import { worldTime } from "../../../state/when";

/** The prices that the order panel shows without an account. They look real, and are the same at every start. */

const DEMO_BASE_PRICES: ReadonlyMap<string, number> = new Map([
  ["XAUUSD", 2685],
  ["BTCUSD", 95_400],
  ["ETHUSD", 3320],
  ["EURUSD", 1.048],
  ["GBPUSD", 1.258],
  ["NAS100", 21_340],
  ["US30", 44_200],
  ["SPX500", 5970],
  ["USOIL", 71.5],
]);

const DEMO_SPREADS: ReadonlyMap<string, number> = new Map([
  ["XAUUSD", 0.3],
  ["BTCUSD", 12],
  ["EURUSD", 0.00008],
]);

const basePrice = (symbol: string) => DEMO_BASE_PRICES.get(symbol) ?? 100;

export const demoPrice = (symbol: string): number =>
  generateSampleBars(symbol, "M1", 60).at(-1)?.close ?? basePrice(symbol);

export const demoSpread = (symbol: string): number => DEMO_SPREADS.get(symbol) ?? basePrice(symbol) * 0.00015;

export function demoQuote(symbol: string): BidAsk {
  const [mid, half] = [demoPrice(symbol), demoSpread(symbol) / 2];
  return { bid: mid - half, ask: mid + half };
}

/** Returns sample bars. The same symbol and timeframe always give the same prices; only the times change. */
export function generateSampleBars(symbol: string, timeframe: string, count = 300): Candle[] {
  const draw = mulberry32(fnv1a32(`${symbol}|${timeframe}`));
  const step = timeframeSeconds(timeframe);
  const start = Math.floor(worldTime() / 1000) - count * step;
  let price = basePrice(symbol);
  const range = price * 0.005;
  return Array.from({ length: count }, (_, index) => {
    // Keep the calls of `draw` in this order. Each call returns the next random number of a fixed series, so another
    // order would change the sample prices, which must always be the same.
    const open = price;
    const close = open + (draw() - 0.5) * range;
    const wick = range * (0.5 + draw());
    const high = Math.max(open, close) + wick * draw();
    const low = Math.min(open, close) - wick * draw();
    const noise = 500 + draw() * 1500;
    price = close;
    return {
      time: start + index * step,
      open: roundDemoPrice(open),
      high: roundDemoPrice(high),
      low: roundDemoPrice(low),
      close: roundDemoPrice(close),
      volume: Math.round(noise + ((Math.abs(close - open) + wick) / range) * 800),
    };
  });
}

export function roundDemoPrice(price: number): number {
  return Number(price.toFixed(price >= 100 ? 2 : price >= 10 ? 4 : 5));
}

export function fnv1a32(text: string): number {
  let hash = 2_166_136_261;
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 16_777_619);
  return hash >>> 0;
}

/** Returns a function that returns random numbers from 0 to 1. The same seed always gives the same numbers. */
export function mulberry32(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 1_831_565_813) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4_294_967_296;
  };
}
