import { Footprints } from "../page/analytics/footprint/footprints";
import type { MarketTrade } from "../page/feeds/streams/trades";
import type { Row } from "./row";

const BARS = 500;
const VISIBLE = 30;
const TRADES = 1000;
const FRAMES = 60;
const MINUTE_MS = 60_000;
const SECONDS = 20;

const bars = Array.from({ length: BARS }, (_, at) => ({
  time: at * 60,
  open: 95_000,
  high: 95_100,
  low: 94_900,
  close: 95_000,
}));

/** Measures the time to process one second of trades. A result near 1,000 ms would mean that the page can't keep up. */
export const row: Row = {
  name: `A second of a footprint of ${BARS} bars with ${TRADES} trades and ${FRAMES} frames`,
  unit: "ms",
  against: "only reading the trades as JSON",
  async measure() {
    const footprints = new Footprints("M1");
    for (let at = 0; at < BARS; at++)
      for (let trade = 0; trade < TRADES; trade++) footprints.add(tradeAt(at * MINUTE_MS + trade * 50));
    const begin = (BARS - 1) * MINUTE_MS + 30_000;
    const texts = Array.from({ length: SECONDS * TRADES }, (_, at) => JSON.stringify(tradeAt(begin + at)));
    const value = timeOf(() => {
      texts.forEach((text, at) => {
        footprints.add(JSON.parse(text));
        if (at % 400 === 0) footprints.publish();
        if (at % Math.round(TRADES / FRAMES) === 0) for (const bar of bars.slice(-VISIBLE)) footprints.of(bar, 20, 3);
      });
    });
    const baseline = timeOf(() => {
      for (const text of texts) JSON.parse(text);
    });
    return { value: value / SECONDS, baseline: baseline / SECONDS };
  },
};

/** Returns a trade. The prices are spread over the whole range of the bar. */
const tradeAt = (ts: number): MarketTrade => ({
  symbol: "BTCUSD",
  tradeId: String(ts),
  price: 94_900 + ((ts * 7919) % 20_000) / 100,
  size: 0.01,
  side: ts % 2 === 0 ? "buy" : "sell",
  ts,
});

function timeOf(work: () => void): number {
  const begin = performance.now();
  work();
  return performance.now() - begin;
}
