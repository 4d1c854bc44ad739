import { expect, test } from "vitest";
import type { Pane } from "./pane";
import { TextRoom } from "./texts/text-room";
import { type CandleMarker, writeMarkers } from "./use-series-markers";

test("if markers' texts would overlap, only the highest weight keeps its text, unless texts may be stacked", () => {
  const bars = [0, 60, 120, 180].map((time) => ({ time, open: 1, high: 110, low: 100, close: 105, volume: 0 }));
  const pane = {
    width: 400,
    context: { measureText: (text: string) => ({ width: 8 * text.length }) },
    chart: {
      options: () => ({ layout: { fontSize: 12, fontFamily: "" } }),
      timeScale: () => ({ timeToCoordinate: (time: number) => 100 + time / 6 }),
    },
    series: { priceToCoordinate: (price: number) => 300 - price },
  } as unknown as Pane;
  const mark = (time: number, weight: number, position: CandleMarker["position"] = "aboveBar"): CandleMarker => ({
    time,
    weight,
    position,
    shape: "arrowDown",
    color: "red",
    text: `${weight}k`,
  });
  // The first marker is older than all candles. Each of the others belongs to the candle that was running at its time.
  const markers = [mark(-10, 999), mark(10, 500), mark(70, 900), mark(75, 800), mark(130, 700, "belowBar")];
  const write = (lines: number) => {
    const ground = { width: 400, height: 300, controls: [], hasCandle: () => false, hasNewestCandle: () => false };
    const room = new TextRoom(ground);
    writeMarkers(room, pane, { markers, bars: { current: bars } }, lines);
    return room;
  };
  const textsOf = (lines: number) => write(lines).texts.map(({ text }) => text);
  expect(textsOf(1)).toEqual(["900k", "700k"]);
  expect(textsOf(4)).toEqual(["900k", "800k", "700k", "500k"]);
  // No text may cover the arrow below the third candle, whose low is at y = 200.
  expect(write(1).isFree({ left: 118, right: 122, top: 205, bottom: 210 })).toBe(false);
});
