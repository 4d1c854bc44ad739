import { expect, it } from "vitest";
import { bandRows, gridHeatmapFrames, rangeOfRows } from "../book/full-book-grid";
import { flatLevels } from "../history/band-frames";
import { gridFromWeightedEvents } from "../liquidations/event-grid";
import { formatAgeLabel } from "./amounts";
import { ColumnPool, cellAt, steadyColumns } from "./heat-grid";
import { paintCells } from "./heat-image";
import { buildRankScale, heatIntensityCurve, heatScaleMax, sizeIntensity } from "./heat-scales";
import { HEAT_PALETTES, SIDE_PALETTES } from "./palettes";
import { apart } from "./side-profile";

const MINUTE = 60_000;
const time = { t0: 0, t1: 10 * MINUTE };
const book = (minute: number, quantity: number) => ({
  ts: minute * MINUTE,
  mid: 1000,
  b: flatLevels([
    [998, 1],
    [999, quantity],
  ]),
  a: flatLevels([[1001, 3]]),
});
const rows = bandRows({ low: 990, high: 1010 }, 1);
const place = { time, maxCols: 10, prices: rangeOfRows(rows), rows: rows.effRows };

it("the heatmap shows the recorded volume at each time and price, and nothing where no book was recorded", () => {
  const cols = gridHeatmapFrames([book(1, 5), book(1.5, 7), book(3, 9)], place, rows, 3 * MINUTE);
  const at = (minute: number, price: number) => cellAt({ ...place, cols }, minute * MINUTE, price);
  // If a column contains two books, the later one counts. It is shown until the next book.
  expect([at(1.2, 999.5), at(2.5, 999.5), at(3.5, 999.5)]).toEqual([7 * 999, 7 * 999, 9 * 999]);
  expect([at(3.5, 998.1), at(3.5, 1001.9), at(3.5, 1003)]).toEqual([998, 3003, 0]);
  expect([at(0.5, 999.5), at(5.9, 999.5), at(7, 999.5)]).toEqual([0, 9 * 999, 0]);
});

it("price bands are merged if there are more than 1200", () => {
  expect(bandRows({ low: 2910, high: 3090 }, 2)).toMatchObject({ rowMerge: 1, effRows: 90 });
  expect(bandRows({ low: 2910, high: 3090 }, 0.01)).toMatchObject({ rowMerge: 15, effRows: 1200 });
});

it("each time stays in the same column while the window moves on", () => {
  const edges = [0, 20_000, 59_999].map((on) => steadyColumns({ t0: 60_000 + on, t1: 660_000 + on }, 10).time.t0);
  expect(edges).toEqual([60_000, 60_000, 60_000]);
});

it("each cell contains the sum of its events, also at the edges", () => {
  const events = [
    { ts: 10 * MINUTE, price: 1010, usd: 5 },
    { ts: 0, price: 990, usd: 1 },
    { ts: 1, price: 990, usd: 2 },
    { ts: 1, price: 990, usd: null },
    { ts: 1, price: 989, usd: 9 },
  ];
  const cols = gridFromWeightedEvents(events, { ...place, rows: 20 }, ({ usd }) => usd, new ColumnPool());
  expect(cols.map(({ ci, grid }) => [ci, grid[0], grid[19]])).toEqual([
    [0, 3, 0],
    [9, 0, 5],
  ]);
});

it("the scale ends at the value that 99 % of the cells don't exceed, and ranks the cells", () => {
  const pool = new ColumnPool();
  const column = pool.take(0, 500);
  for (let row = 0; row < 500; row++) column.grid[row] = (row * 7919) % 500;
  // The empty cell doesn't count.
  expect(heatScaleMax(pool.columns())).toBe(Math.ceil(0.99 * 499));
  const rank = buildRankScale(pool.columns());
  expect(rank(499)).toBe(1);
  expect(rank(250)).toBeCloseTo(heatIntensityCurve(0.5), 2);
  expect(heatScaleMax([])).toBe(0);
});

it("cells above the threshold are fully bright, and buy and sell orders have different colours", () => {
  const pool = new ColumnPool();
  const column = pool.take(1, 4, 1002);
  column.grid.set([1e6, 5e5, 0, 2e6]);
  const grid = { time, prices: { low: 1000, high: 1004 }, maxCols: 2, rows: 4, cols: pool.columns() };
  const dots = new Uint32Array(8);
  const intensity = (usd: number) => sizeIntensity(usd, 1e6);
  const rightColumn = () => [7, 5, 3, 1].map((at) => dots[at]);

  paintCells(dots, grid, { palette: HEAT_PALETTES.magma, intensity, hasSides: false });
  expect(rightColumn()).toEqual([255, 56, 0, 255].map((index) => HEAT_PALETTES.magma.lut[index]));
  expect([0, 2, 4, 6].every((at) => dots[at] === HEAT_PALETTES.magma.lut[0])).toBe(true);

  const { kauf, verkauf } = SIDE_PALETTES;
  paintCells(dots, grid, { palette: HEAT_PALETTES.magma, intensity, hasSides: true });
  expect(rightColumn()).toEqual([kauf.lut[255], kauf.lut[56], kauf.lut[0], verkauf.lut[255]]);
});

it("ages are shown in minutes, hours or days", () => {
  expect([29_000, 90 * MINUTE, 120 * MINUTE, 2880 * MINUTE].map(formatAgeLabel)).toEqual(["0m", "-90m", "-2h", "-2d"]);
});

it.each([
  ["labels with enough space stay", [20, 60], 200, [20, 60]],
  ["the lower of two near labels moves down", [20, 22, 60], 200, [20, 32, 60]],
  ["at the lower edge, all labels move up and keep their order", [80, 95, 96], 100, [76, 88, 100]],
])("labels of zones don't overlap: %s", (_, places, end, expected) => expect(apart(places, end)).toEqual(expected));
