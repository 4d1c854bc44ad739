import { inflateSync } from "node:zlib";
import { expect, test } from "vitest";
import { cutPng, pngSize, scalePng } from "./png";

/** 4 × 5 pixels of red 60x and green 50y; each line is written in another of the format's five ways. */
const PICTURE = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAQAAAAFCAYAAABirU3bAAAAMklEQVR42mNgYOD6bwPEFUC8BYgZGYxAAgwMMMzEYAQkkTAzQwprg5wkAwMMs4BlkAAAapgKDog33Z0AAAAASUVORK5CYII=",
  "base64",
);
/** The scaled picture's data follows its header at once. */
const DATA = 33;

const linesOf = (png: Buffer) => [...inflateSync(png.subarray(DATA + 8, DATA + 8 + png.readUInt32BE(DATA)))];

test("scales a picture by the mean of its pixels", () => {
  const scaled = scalePng(PICTURE, 2);
  expect(pngSize(scaled)).toEqual({ width: 2, height: 3 });
  const red = (x: number) => 30 + 120 * x;
  const pixels = [0, 75, 175].map((green) => [0, red(0), green, 10, 255, red(1), green, 10, 255]);
  expect(linesOf(scaled)).toEqual(pixels.flat());
});

test("cuts a part out of a picture", () => {
  const part = cutPng(PICTURE, { x: 1, y: 3, width: 2, height: 1 });
  expect(pngSize(part)).toEqual({ width: 2, height: 1 });
  expect(linesOf(part)).toEqual([0, 60, 150, 10, 255, 120, 150, 10, 255]);
});
