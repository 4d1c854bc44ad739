import { expect, test } from "vitest";
import type { Box } from "./box";
import { nearestFreePlace } from "./free-place";

const ROOM: Box = { left: 8, right: 1000, top: 0, bottom: 600 };
const box = (left: number, top: number, right: number, bottom: number): Box => ({ left, top, right, bottom });

test.each<[string, Box[], [left: number, bottom: number]]>([
  ["in the corner if nothing is there", [box(700, 500, 1000, 600)], [8, 600]],
  ["above a row that is as wide as the window", [box(0, 560, 1000, 590)], [8, 552]],
  ["beside labels at the left edge", [box(4, 300, 190, 590)], [198, 600]],
  ["above two rows with too little room between them", [box(0, 560, 1000, 590), box(0, 480, 1000, 500)], [8, 472]],
  ["in the corner if there is no free place", [box(0, 0, 1000, 600)], [8, 600]],
])("a message is shown %s", (_, taken, [left, bottom]) => {
  expect(nearestFreePlace(300, 60, ROOM, taken)).toMatchObject({ left, bottom });
});
