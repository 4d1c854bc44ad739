import { expect, test } from "vitest";
import type { MagnetMode } from "../../../state/settings-store";
import { constrainSquare, lockAxis, snapAngle } from "./constraints";
import { magnetSnap } from "./magnet";

const anchor = { x: 100, y: 100 };

test.each([
  ["at 10 degrees it is level", snapAngle, 200, 117, 200, 100],
  ["at 30 degrees it is diagonal", snapAngle, 200, 158, 179, 179],
  ["at 80 degrees it is upright", snapAngle, 90, 0, 100, 0],
  ["a box is a square", constrainSquare, 160, 80, 160, 40],
  ["also from a point beside the anchor", constrainSquare, 40, 100, 40, 160],
])("with Shift, %s", (_, constrain, x, y, toX, toY) => {
  expect(constrain(anchor, { x, y })).toEqual({ x: toX, y: toY });
});

test("a move with Shift goes along the longer way, across when both are as long", () => {
  expect([lockAxis({ x: 5, y: -5 }), lockAxis({ x: 5, y: -6 })]).toEqual([
    { x: 5, y: 0 },
    { x: 0, y: -6 },
  ]);
});

const bars = [0, 60, 120].map((time) => ({ time, open: 100, high: 110, low: 90, close: 105, volume: 1 }));

test.each<[string, MagnetMode, number, number, number | null]>([
  ["the nearest price of the nearest bar", "stark", 80, 300, 110],
  ["close behind the last bar", "stark", 149, 91, 90],
  ["nothing further behind it", "stark", 151, 91, null],
  ["the weak one from close by", "schwach", 60, 139, 110],
  ["the weak one not from afar", "schwach", 60, 141, null],
  ["nothing when it is off", "aus", 60, 110, null],
])("the magnet catches %s", (_, mode, time, price, caught) => {
  const { punkt, gefangen } = magnetSnap({ time, price }, bars, mode, (value) => value);
  expect([gefangen, punkt.price]).toEqual([caught !== null, caught ?? price]);
});
