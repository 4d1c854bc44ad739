import { expect, test } from "vitest";
import { bubbleRadius, largestRadius } from "./bubbles-layer";
import { aggregateLiqBubbles, type LiqBubble, liqBubblesPath } from "./liq-bubbles";

const bars = [{ time: 100 }, { time: 200 }, { time: 300 }];
const bubble = (t: number, usd: number, p: number, seite: LiqBubble["seite"] = "long") => ({ t, usd, p, seite });

test("the liquidations of each side within a candle are added up, at their mean price", () => {
  const bubbles = [
    bubble(99, 9, 9),
    bubble(900, 5, 50, "short"),
    bubble(110, 1000, 100),
    bubble(199, 3000, 110),
    bubble(150, 7, 70, "short"),
  ];
  expect(aggregateLiqBubbles(bubbles, bars)).toEqual([
    { time: 100, seite: "long", usd: 4000, price: 107.5 },
    { time: 100, seite: "short", usd: 7, price: 70 },
    { time: 300, seite: "short", usd: 5, price: 50 },
  ]);
  expect(aggregateLiqBubbles([bubble(110, 1, 1)], bars, { barsAhead: 100 })).toMatchObject([{ time: 200 }]);
  // A candle that began before `since` is incomplete, so it gets no bubble.
  expect(aggregateLiqBubbles(bubbles, bars, { since: 101 })).toMatchObject([{ time: 300 }]);
});

test.each([
  ["M1", 60, 7],
  ["M5", 300, 33],
  ["M15", 900, 100],
  ["M30", 1800, 168],
  ["H4", 14_400, 168],
  ["W1", 86_400, 168],
])("a chart with %s candles requests steps of %d s over %d h", (timeframe, step, hours) => {
  expect(liqBubblesPath("BTC", timeframe)).toMatch(new RegExp(`\\?symbol=BTC&schritt=${step}&stunden=${hours}$`));
});

test("a circle's area grows with the amount", () => {
  expect([10, 20, 1].map(largestRadius)).toEqual([16, 26, 3.5]);
  expect([100, 25].map((usd) => bubbleRadius(usd, 100, 16))).toEqual([16, 2.5 + 13.5 / 2]);
});
