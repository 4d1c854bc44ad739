import { expect, test } from "vitest";
import type { Candle } from "../../state/types";
import type { Box } from "../../ui/box";
import type { CandleSeries, ChartApi } from "../kit";
import { candleGround } from "./candle-ground";
import { type Ground, TextRoom } from "./text-room";

const LOOK = { font: "", colour: "" };
const box = (left: number, top: number, width = 100, height = 20): Box => ({
  left,
  right: left + width,
  top,
  bottom: top + height,
});
const roomOn = (ground: Partial<Ground> = {}) =>
  new TextRoom({
    width: 400,
    height: 200,
    controls: [],
    hasCandle: () => false,
    hasNewestCandle: () => false,
    ...ground,
  });

test("if texts would overlap, the first one stays, and the others move to a free place or are left out", () => {
  const room = roomOn({ controls: [box(0, 180)] });
  expect(room.write("order", LOOK, [box(0, 100)])).toEqual(box(0, 100));
  expect(room.write("zone", LOOK, [box(50, 110)])).toBeNull();
  expect(room.write("zone", LOOK, room.rightwards(box(50, 110), 2))).toEqual(box(102, 110));
  expect(room.write("pattern", LOOK, room.aboveOrBelow(box(0, 105), 2))).toEqual(box(0, 122));
  expect(room.write("pattern", LOOK, room.aboveOrBelow(box(0, 105), 2, 10))).toBeNull();
  expect(room.write("over a button", LOOK, [box(0, 170)])).toBeNull();
  expect(room.write("cut in half", LOOK, [box(350, 0)])).toBeNull();
  expect(room.texts.map(({ text }) => text)).toEqual(["order", "zone", "pattern"]);
});

test("only texts of the user's own trades and drawings may cover the newest candles", () => {
  const room = roomOn({ hasNewestCandle: ({ right }) => right > 300 });
  const write = (rank: TextRoom["rank"], top: number) => {
    room.rank = rank;
    return room.write("", LOOK, [box(250, top)]) !== null;
  };
  expect([write("own", 0), write("drawn", 30), write("trades", 60), write("ai", 90)]).toEqual([
    true,
    true,
    false,
    false,
  ]);
});

test("the candles in an area are found, and the newest candles are recognised", () => {
  // The 100 candles are 10 px apart, and the last one is at x = 500. Each covers the prices 100 to 110, with 1 px per
  // unit.
  const bars = Array.from({ length: 100 }, (_, at): Candle => {
    return { time: at * 60, open: 100, high: 110, low: 100, close: 105, volume: 0 };
  });
  const scale = { timeToCoordinate: () => 500, options: () => ({ barSpacing: 10 }) };
  const series = { coordinateToPrice: (y: number) => 300 - y, priceToCoordinate: (price: number) => 300 - price };
  const ground = candleGround(
    { timeScale: () => scale } as unknown as ChartApi,
    series as unknown as CandleSeries,
    bars,
    600,
  );
  const on = (at: Box) => [ground.hasCandle(at), ground.hasNewestCandle(at)];
  expect(on(box(100, 185))).toEqual([true, false]);
  expect(on(box(420, 185))).toEqual([true, true]);
  expect(on(box(420, 150))).toEqual([false, false]);
  expect(on(box(510, 197, 50, 2))).toEqual([false, false]);
  // The line of the newest price continues to the right of the last candle.
  expect(on(box(510, 190))).toEqual([true, false]);
});
