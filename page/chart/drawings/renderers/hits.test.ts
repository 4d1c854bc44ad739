import { expect, test } from "vitest";
import { TextRoom } from "../../texts/text-room";
import type { Drawing, DrawingType } from "../drawing";
import { PlacedDrawing } from "../placed-drawing";
import { chartOf } from "../test-chart";
import { drawingRendererFor } from ".";

const context = chartOf(Array.from({ length: 60 }, (_, at) => at * 60));

/** Creates a drawing whose points are at (105, 100) and (205, 200), in px. */
const drawn = (type: DrawingType, more: Partial<Drawing> = {}) => {
  const points = [
    { time: 600, price: 900 },
    { time: 1200, price: 800 },
  ];
  const drawing = { id: "a", type, panelId: "p", symbol: "S", points, color: "#ffffff", createdAt: 0, ...more };
  return new PlacedDrawing(context, drawing, drawingRendererFor(type));
};

test.each<[DrawingType, Partial<Drawing>, number, number, unknown, string?]>([
  ["horizontal", {}, 500, 106, "body", "ns-resize"],
  ["horizontal", {}, 500, 107, undefined],
  ["vertical", {}, 111, 300, "body", "ew-resize"],
  ["trendline", {}, 155, 150, "body", "move"],
  ["trendline", {}, 111, 106, 0, "pointer"],
  ["trendline", { extendRight: true }, 255, 250, undefined],
  ["ray", {}, 255, 250, "body", "move"],
  ["ray", {}, 55, 50, undefined],
  ["rectangle", {}, 150, 150, "body", "move"],
  ["rectangle", {}, 105, 100, 0, "nwse-resize"],
  ["rectangle", {}, 105, 200, "griff", "nesw-resize"],
  ["rectangle", {}, 155, 100, "griff", "ns-resize"],
  ["rectangle", {}, 205, 150, "griff", "ew-resize"],
  ["fib", {}, 155, 150, "body", "move"],
  ["fib", { fibLevels: [] }, 155, 150, undefined],
  ["fib", { fibLevels: [] }, 205, 200, 1, "pointer"],
  ["fib", {}, 400, 150, undefined],
  ["fib", { fibExtendRight: true }, 400, 150, "body", "move"],
])("%s %j, hit at (%i, %i): %s", (type, more, x, y, what, cursor) => {
  expect(drawn(type, more).testHit({ x, y })).toEqual(
    what === undefined ? { hit: false } : expect.objectContaining({ hit: true, what, cursor }),
  );
});

test.each([
  ["covers the whole chart isn't hit, so that the user can scroll the chart", 1100, false],
  ["has an edge in view is hit anywhere inside", 900, true],
])("a rectangle that %s", (_, top, hit) => {
  const points = [
    { time: -600, price: top },
    { time: 4200, price: 500 },
  ];
  expect(drawn("rectangle", { points }).testHit({ x: 300, y: 200 })).toMatchObject({ hit });
});

test("an invalid drawing is neither hit nor painted, and doesn't throw", () => {
  const broken = drawn("fib", { fibLevels: "all" as unknown as number[] });
  expect(broken.testHit({ x: 155, y: 150 })).toEqual({ hit: false });
  expect(() => broken.paint({} as CanvasRenderingContext2D, { width: 600, height: 400 })).not.toThrow();
});

/** Returns the texts of a Fibonacci drawing in a chart that is 290 px wide, and the right edge of each text. */
function fibonacciTexts(more: Partial<Drawing> = {}) {
  const ground = { width: 290, height: 400, controls: [], hasCandle: () => false, hasNewestCandle: () => true };
  const room = new TextRoom(ground);
  room.rank = "drawn";
  drawn("fib", { fibLevels: [0, 0.5, 1], ...more }).write(room, {
    measureText: () => ({ width: 100 }),
  } as unknown as CanvasRenderingContext2D);
  return room.texts.map(({ text, box }) => [text.replaceAll(/\s/g, " "), box.right]);
}

test("a Fibonacci drawing that ends near the right edge still says which level is which", () => {
  expect(fibonacciTexts()).toEqual([
    ["0.0 % 900", 290],
    ["50.0 % 850", 290],
    ["100.0 % 800", 290],
  ]);
});

test.each([
  ["left", -1800],
  ["right", 2400],
])("a Fibonacci drawing that was scrolled out of the chart to the %s leaves no texts there", (_, time) => {
  const points = [
    { time, price: 900 },
    { time: time + 600, price: 800 },
  ];
  expect(fibonacciTexts({ points })).toEqual([]);
});
