/*
 * Turns a rectangle of unchecked origin into a base64 PNG of limited size, or into an error code.
 * The rectangle is checked before the capture, and the byte limit after it.
 */
import type { BrowserWindow } from "electron";
import type { ScreenshotResult } from "../../page-api/types";

const MIN_SIDE = 50;
const MAX_SIDE = 8000;
const MAX_PNG_BYTES = 1_400_000;
const SCALED_WIDTH = 1600;

/** Captures a part of the page as a PNG that is small enough to be sent to the journal. */
export async function capture(window: BrowserWindow | null, wanted: unknown): Promise<ScreenshotResult> {
  if (!window || window.isDestroyed()) return { error: "kein_fenster" };
  const given = (typeof wanted === "object" && wanted !== null ? wanted : {}) as Record<string, unknown>;
  // Raising a negative `x` or `y` to 0 moves the rectangle and doesn't shrink it: `x` -3 with
  // width 50 becomes `x` 0 with width 50.
  const rect = {
    x: Math.max(0, whole(given.x)),
    y: Math.max(0, whole(given.y)),
    width: whole(given.width),
    height: whole(given.height),
  };
  const fits = (side: number) => side >= MIN_SIDE && side <= MAX_SIDE;
  if (!fits(rect.width) || !fits(rect.height)) return { error: "ausschnitt" };

  let image = await window.webContents.capturePage(rect);
  let png = image.toPNG();
  // An image that is already 1600 pixels wide or narrower isn't scaled, so it is rejected below if
  // it is too large.
  if (png.length > MAX_PNG_BYTES && image.getSize().width > SCALED_WIDTH) {
    image = image.resize({ width: SCALED_WIDTH });
    png = image.toPNG();
  }
  if (png.length > MAX_PNG_BYTES) return { error: "zu_gross" };
  const size = image.getSize();
  return { png: png.toString("base64"), breite: size.width, hoehe: size.height };
}

/**
 * Missing values and text that isn't a number give `NaN`, which becomes 0 here.
 */
const whole = (value: unknown) => Math.trunc(Number(value)) || 0;
