import { readFileSync } from "node:fs";
import type { NativeImage as RealImage, Rectangle } from "electron";
import { cutPng, pngSize, scalePng } from "./png";

export class NativeImage implements Pick<RealImage, "toPNG" | "getSize" | "isEmpty"> {
  constructor(private readonly png: Buffer) {}

  toPNG(): Buffer {
    return this.png;
  }

  getSize() {
    return this.isEmpty() ? { width: 0, height: 0 } : pngSize(this.png);
  }

  isEmpty(): boolean {
    return this.png.length === 0;
  }

  resize({ width }: { width: number }): NativeImage {
    return new NativeImage(scalePng(this.png, width));
  }

  crop(part: Rectangle): NativeImage {
    return new NativeImage(cutPng(this.png, part));
  }
}

export const nativeImage = {
  createFromPath(path: string): NativeImage {
    try {
      return new NativeImage(readFileSync(path));
    } catch {
      return new NativeImage(Buffer.alloc(0));
    }
  },
};
