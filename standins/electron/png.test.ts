import { inflateSync } from "node:zlib";
import { expect, test } from "vitest";
import { pngSize, scalePng } from "./png";

/** 4 × 5 pixels of red 60x and green 50y; each line is written in another of the format's five ways. */
const PICTURE = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAQAAAAFCAYAAABirU3bAAAAMklEQVR42mNgYOD6bwPEFUC8BYgZGYxAAgwMMMzEYAQkkTAzQwprg5wkAwMMs4BlkAAAapgKDog33Z0AAAAASUVORK5CYII=",
  "base64",
);
/** The scaled picture's data follows its header at once. */
const DATA = 33;

test("scales a picture by the mean of its pixels", () => {
  const scaled = scalePng(PICTURE, 2);
  expect(pngSize(scaled)).toEqual({ width: 2, height: 3 });
  const lines = inflateSync(scaled.subarray(DATA + 8, DATA + 8 + scaled.readUInt32BE(DATA)));
  const red = (x: number) => 30 + 120 * x;
  const pixels = [0, 75, 175].map((green) => [0, red(0), green, 10, 255, red(1), green, 10, 255]);
  expect([...lines]).toEqual(pixels.flat());
});
