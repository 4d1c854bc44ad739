import { expect, test } from "vitest";
import type { MagnetMode } from "../../../state/settings-store";
import { constrainSquare, lockAxis, snapAngle } from "./constraints";
import { magnetSnap } from "./magnet";

const anchor = { x: 100, y: 100 };

test.each([
  ["a line at 10 degrees becomes horizontal", snapAngle, 200, 117, 200, 100],
  ["a line at 30 degrees becomes diagonal", snapAngle, 200, 158, 179, 179],
  ["a line at 80 degrees becomes vertical", snapAngle, 90, 0, 100, 0],
  ["a rectangle becomes a square", constrainSquare, 160, 80, 160, 40],
  ["a rectangle without height becomes a square", constrainSquare, 40, 100, 40, 160],
])("with Shift, %s", (_, constrain, x, y, toX, toY) => {
  expect(constrain(anchor, { x, y })).toEqual({ x: toX, y: toY });
});

test("a move with Shift uses only the longer direction, or the horizontal one if both are equal", () => {
  expect([lockAxis({ x: 5, y: -5 }), lockAxis({ x: 5, y: -6 })]).toEqual([
    { x: 5, y: 0 },
    { x: 0, y: -6 },
  ]);
});

const bars = [0, 60, 120].map((time) => ({ time, open: 100, high: 110, low: 90, close: 105, volume: 1 }));

test.each<[string, MagnetMode, number, number, number | null]>([
  ["the nearest price of the nearest bar", "stark", 80, 300, 110],
  ["the last bar from a point just after it", "stark", 149, 91, 90],
  ["nothing from a point further away", "stark", 151, 91, null],
  ["a near price with the weak magnet", "schwach", 60, 139, 110],
  ["no distant price with the weak magnet", "schwach", 60, 141, null],
  ["nothing when the magnet is off", "aus", 60, 110, null],
])("a point snaps to %s", (_, mode, time, price, caught) => {
  const { punkt, gefangen } = magnetSnap({ time, price }, bars, mode, (value) => value);
  expect([gefangen, punkt.price]).toEqual([caught !== null, caught ?? price]);
});
