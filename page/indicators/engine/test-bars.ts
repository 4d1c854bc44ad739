import type { Candle } from "../../state/types";

/** Returns the bars of an invented market, the same in every run: with trends, quiet phases and a gap each weekend. */
export function testBars(count: number, seconds = 3600): Candle[] {
  let seed = 20;
  const random = () => {
    seed = (seed * 48271) % 2147483647;
    return seed / 2147483647 - 0.5;
  };
  const bars: Candle[] = [];
  // Start on Monday, 2024-01-01.
  let time = 1_704_067_200;
  let open = 1900;
  while (bars.length < count) {
    const day = new Date(time * 1000).getUTCDay();
    if (day !== 0 && day !== 6) {
      const drift = Math.sin(bars.length / 40) * 1.5;
      const close = open + drift + random() * 8;
      const high = Math.max(open, close) + Math.abs(random()) * 4;
      const low = Math.min(open, close) - Math.abs(random()) * 4;
      bars.push({ time, open, high, low, close, volume: Math.round(500 + random() * 800) });
      open = close;
    }
    time += seconds;
  }
  return bars;
}
