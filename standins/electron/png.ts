import { crc32, deflateSync, inflateSync } from "node:zlib";
import type { Rectangle } from "electron";

const SIGNATURE = Buffer.from("89504e470d0a1a0a", "hex");
/** Where the header's fields begin. The header is always the first chunk of a PNG. */
const HEADER = 16;

export function pngSize(png: Buffer): { width: number; height: number } {
  return { width: png.readUInt32BE(HEADER), height: png.readUInt32BE(HEADER + 4) };
}

/** Returns the bytes per pixel. The browser's pictures have 8 bits per channel, with or without transparency. */
const channelsOf = (png: Buffer) => (png[HEADER + 9] === 6 ? 4 : 3);

export function cutPng(png: Buffer, { x, y, width, height }: Rectangle): Buffer {
  const channels = channelsOf(png);
  const stride = pngSize(png).width * channels;
  const pixels = unfilter(inflateSync(dataOf(png)), stride, channels);
  const lines = Buffer.alloc((width * channels + 1) * height);
  for (let line = 0; line < height; line++) {
    const start = (y + line) * stride + x * channels;
    pixels.copy(lines, line * (width * channels + 1) + 1, start, start + width * channels);
  }
  return pngOf(png, width, height, lines);
}

/** Scales a picture to a smaller width. */
export function scalePng(png: Buffer, width: number): Buffer {
  const from = pngSize(png);
  const channels = channelsOf(png);
  const height = Math.max(1, Math.round((from.height * width) / from.width));
  const pixels = unfilter(inflateSync(dataOf(png)), from.width * channels, channels);

  const lines = Buffer.alloc((width * channels + 1) * height);
  for (let y = 0; y < height; y++) {
    const line = y * (width * channels + 1) + 1;
    const [top, bottom] = span(y, height, from.height);
    for (let x = 0; x < width; x++) {
      const [left, right] = span(x, width, from.width);
      for (let channel = 0; channel < channels; channel++) {
        let sum = 0;
        for (let row = top; row < bottom; row++) {
          for (let column = left; column < right; column++) {
            sum += pixels[(row * from.width + column) * channels + channel] ?? 0;
          }
        }
        lines[line + x * channels + channel] = Math.round(sum / ((bottom - top) * (right - left)));
      }
    }
  }
  return pngOf(png, width, height, lines);
}

/** Builds a PNG from lines of pixels. The colour format is that of the PNG `other`. */
function pngOf(other: Buffer, width: number, height: number, lines: Buffer): Buffer {
  const header = Buffer.from(other.subarray(HEADER, HEADER + 13));
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  return Buffer.concat([
    SIGNATURE,
    chunk("IHDR", header),
    chunk("IDAT", deflateSync(lines)),
    chunk("IEND", Buffer.alloc(0)),
  ]);
}

/** Returns the range of source pixels that make up one target pixel. The range has at least one pixel. */
function span(index: number, count: number, from: number): [number, number] {
  const start = Math.floor((index * from) / count);
  return [start, Math.max(start + 1, Math.floor(((index + 1) * from) / count))];
}

function dataOf(png: Buffer): Buffer {
  const parts: Buffer[] = [];
  for (let at = SIGNATURE.length; at < png.length; ) {
    const length = png.readUInt32BE(at);
    if (png.toString("latin1", at + 4, at + 8) === "IDAT") parts.push(png.subarray(at + 8, at + 8 + length));
    at += length + 12;
  }
  return Buffer.concat(parts);
}

/**
 * The PNG filters in the order of their numbers. Each one guesses a byte from its neighbours, and the file contains
 * only the difference.
 */
const GUESSES: readonly ((left: number, above: number, corner: number) => number)[] = [
  () => 0,
  (left) => left,
  (_, above) => above,
  (left, above) => (left + above) >> 1,
  nearest,
];

/** Restores the pixels. The first byte of each line is the number of its filter. */
function unfilter(lines: Buffer, stride: number, channels: number): Buffer {
  const pixels = Buffer.alloc((lines.length / (stride + 1)) * stride);
  for (let row = 0; row * stride < pixels.length; row++) {
    const guess = GUESSES[lines[row * (stride + 1)] ?? 0] ?? nearest;
    const start = row * stride;
    for (let i = 0; i < stride; i++) {
      const left = i >= channels ? (pixels[start + i - channels] ?? 0) : 0;
      const above = row > 0 ? (pixels[start + i - stride] ?? 0) : 0;
      const corner = row > 0 && i >= channels ? (pixels[start + i - stride - channels] ?? 0) : 0;
      pixels[start + i] = (lines[row * (stride + 1) + 1 + i] ?? 0) + guess(left, above, corner);
    }
  }
  return pixels;
}

function nearest(left: number, above: number, corner: number): number {
  const guess = left + above - corner;
  const [a, b, c] = [Math.abs(guess - left), Math.abs(guess - above), Math.abs(guess - corner)];
  if (a <= b && a <= c) return left;
  return b <= c ? above : corner;
}

function chunk(type: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(type, "latin1"), data]);
  const frame = Buffer.alloc(8);
  frame.writeUInt32BE(data.length, 0);
  frame.writeUInt32BE(crc32(body), 4);
  return Buffer.concat([frame.subarray(0, 4), body, frame.subarray(4)]);
}
