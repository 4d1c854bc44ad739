import { expect, test } from "vitest";
import { type Share, shareRoom, withRowBelowChart } from "./dock-room";

const chart = (size: number): Share => ({ size, least: 360, bare: 144, role: "gives" });
const list = (size: number): Share => ({ size, least: 200, bare: 40, role: "keeps" });
const ticket = (size: number): Share => ({ size, least: 260, bare: 260, role: "last" });

test.each([
  ["the chart takes what a larger window has", [chart(1180), ticket(300)], 2560, [2260, 300]],
  ["and gives what a smaller one lacks", [chart(2260), ticket(300)], 1024, [724, 300]],
  ["two charts share the difference", [chart(1200), chart(600), ticket(300)], 2900, [1733, 867, 300]],
  ["what was too small gets its least size", [chart(904), ticket(120)], 1024, [764, 260]],
  ["lists give way before a ticket does", [list(300), ticket(380)], 600, [220, 380]],
  ["a list grows before a ticket does", [list(220), ticket(380)], 900, [520, 380]],
  [
    "where not all have room, the ticket keeps its own the longest",
    [chart(400), chart(400), ticket(300)],
    800,
    [270, 270, 260],
  ],
])("%s", (_, shares, room, sizes) => {
  expect(shareRoom(shares, room)).toEqual(sizes);
});

test("a row across a dock that is too low for it and the ticket stands below the chart", () => {
  type Grid = Parameters<typeof withRowBelowChart>[0];
  const leaf = (id: string, size: number) => ({ type: "leaf" as const, size, data: { id, views: [id] } });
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
    return { least: { width: least, height: least }, role };
  };
  expect(withRowBelowChart(tall, { width: 1500, height: 560 }, needsOf)).toBe(tall);
  expect(withRowBelowChart(tall, { width: 1500, height: 500 }, needsOf)).toMatchObject({
    orientation: "HORIZONTAL",
    root: {
      data: [{ size: 1200, data: [{ data: { id: "chart" } }, { data: { id: "list" } }] }, { data: { id: "ticket" } }],
    },
  });
});
