import { inflateSync } from "node:zlib";
import { expect, test } from "vitest";
import { cutPng, pngSize, scalePng } from "./png";

/**
 * A picture of 4 × 5 pixels. The pixel at (x, y) has red 60x and green 50y. Each line uses another one of the five PNG
 * filters.
 */
const PICTURE = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAQAAAAFCAYAAABirU3bAAAAMklEQVR42mNgYOD6bwPEFUC8BYgZGYxAAgwMMMzEYAQkkTAzQwprg5wkAwMMs4BlkAAAapgKDog33Z0AAAAASUVORK5CYII=",
  "base64",
);
/** Where the picture's data begins in a scaled PNG, directly after the header. */
const DATA = 33;

const linesOf = (png: Buffer) => [...inflateSync(png.subarray(DATA + 8, DATA + 8 + png.readUInt32BE(DATA)))];

test("the pixels of a scaled picture are the mean of the original ones", () => {
  const scaled = scalePng(PICTURE, 2);
  expect(pngSize(scaled)).toEqual({ width: 2, height: 3 });
  const red = (x: number) => 30 + 120 * x;
  const pixels = [0, 75, 175].map((green) => [0, red(0), green, 10, 255, red(1), green, 10, 255]);
  expect(linesOf(scaled)).toEqual(pixels.flat());
});

test("a part can be cut out of a picture", () => {
  const part = cutPng(PICTURE, { x: 1, y: 3, width: 2, height: 1 });
  expect(pngSize(part)).toEqual({ width: 2, height: 1 });
  expect(linesOf(part)).toEqual([0, 60, 150, 10, 255, 120, 150, 10, 255]);
});
