import { expect, test } from "vitest";
import { fitGrid, type Grid, groupSizes, type Share, shareRoom, withChanges, withRowBelowChart } from "./dock-room";

const chart = (size: number): Share => ({ size, least: 360, bare: 144, comfort: 0, role: "gives" });
const list = (size: number): Share => ({ size, least: 200, bare: 40, comfort: 0, role: "keeps" });
const ticket = (size: number): Share => ({ size, least: 260, bare: 260, comfort: 0, role: "last" });

test.each([
  ["a chart gets the additional space of a larger window", [chart(1180), ticket(300)], 2560, [2260, 300]],
  ["a chart becomes smaller in a smaller window", [chart(2260), ticket(300)], 1024, [724, 300]],
  ["two charts share the difference", [chart(1200), chart(600), ticket(300)], 2900, [1733, 867, 300]],
  ["a panel that was too small gets its minimum size", [chart(904), ticket(120)], 1024, [764, 260]],
  ["a list becomes smaller before an order ticket does", [list(300), ticket(380)], 600, [220, 380]],
  [
    "an order ticket grows until it has a comfortable height",
    [list(220), { ...ticket(380), comfort: 500 }],
    680,
    [220, 460],
  ],
  [
    "a list gets the space that an order ticket doesn't need",
    [list(220), { ...ticket(380), comfort: 500 }],
    900,
    [400, 500],
  ],
  [
    "if there isn't enough space for all, the order ticket keeps its size the longest",
    [chart(400), chart(400), ticket(300)],
    800,
    [270, 270, 260],
  ],
])("%s", (_, shares, room, sizes) => {
  expect(shareRoom(shares, room)).toEqual(sizes);
});

const leaf = (id: string, size: number, views = [id]) => ({ type: "leaf" as const, size, data: { id, views } });
const branch = <T>(data: T[], size: number) => ({ type: "branch" as const, size, data });
const columns = branch([leaf("chart", 1200), leaf("ticket", 300)], 700);
const tall = {
  root: branch([columns, leaf("list", 200)], 1500),
  width: 1500,
  height: 900,
  orientation: "VERTICAL",
} as Grid;
const needs = { chart: chart(0), list: list(0), ticket: ticket(0) };
const needsOf = ({ id }: { id: string }) => {
  const { least, role } = needs[id as keyof typeof needs];
  return { least: { width: least, height: least }, comfort: 0, role };
};
const LOW = { width: 1500, height: 500 };

test("in a low dock, a row across the whole dock moves below the chart", () => {
  expect(withRowBelowChart(tall, { width: 1500, height: 560 }, needsOf)).toBe(tall);
  const wrapped = { ...tall, orientation: "HORIZONTAL", root: branch([tall.root], 800) } as Grid;
  expect(withRowBelowChart(wrapped, LOW, needsOf)).toEqual(withRowBelowChart(tall, LOW, needsOf));
  expect(withRowBelowChart(tall, LOW, needsOf)).toMatchObject({
    orientation: "HORIZONTAL",
    root: {
      data: [{ size: 1200, data: [{ data: { id: "chart" } }, { data: { id: "list" } }] }, { data: { id: "ticket" } }],
    },
  });
});

test("the user's changes in a low dock are kept, but not the temporary place of the row", () => {
  const fitted = fitGrid(withRowBelowChart(tall, LOW, needsOf), LOW, needsOf);
  const changedTo = (chartHeight: number, width: number, views?: string[]) => {
    const column = branch([leaf("chart", chartHeight), leaf("list", 500 - chartHeight, views)], width);
    return { ...fitted, root: branch([column, leaf("ticket", 1500 - width)], 500) } as Grid;
  };
  const own = (changed: Grid) => withChanges(tall, fitted, changed, LOW, needsOf);
  const height = groupSizes(fitted).get("chart")?.height ?? 0;
  expect(own(changedTo(height, 1200, ["list", "news"]))).toEqual({
    ...tall,
    root: branch([columns, leaf("list", 200, ["list", "news"])], 1500),
  });
  expect(own(changedTo(380, 1100))).toMatchObject({
    orientation: "VERTICAL",
    root: {
      data: [
        { size: 380, data: [{ size: 1100 }, { size: 400 }] },
        { size: 120, data: { id: "list" } },
      ],
    },
  });
  const moved = { ...fitted, root: branch([leaf("list", 300), leaf("chart", 900), leaf("ticket", 300)], 500) } as Grid;
  expect(own(moved)).toBe(moved);
});
