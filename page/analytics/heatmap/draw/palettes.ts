/** A colour of a gradient. `at` is its place in the gradient, from 0 (start) to 1 (end). */
type Stop = readonly [at: number, red: number, green: number, blue: number];

export type PaletteName = "classic" | "magma";

export interface HeatPalette {
  /** 256 colours, from the darkest to the brightest cell, as pixels for an image. */
  lut: Uint32Array;
  /** The background colour, for places without orders or events. */
  bg: string;
  /** Nine colours of the palette, for the legend's gradient. */
  legendStops: readonly string[];
}

export const HEAT_PALETTES: Readonly<Record<PaletteName, HeatPalette>> = {
  classic: buildHeatPalette([
    [0, 10, 18, 44],
    [0.25, 16, 55, 130],
    [0.5, 6, 182, 212],
    [0.78, 250, 204, 21],
    [1, 255, 250, 230],
  ]),
  magma: buildHeatPalette([
    [0, 4, 2, 12],
    [0.22, 45, 10, 82],
    [0.45, 130, 30, 110],
    [0.65, 220, 75, 60],
    [0.85, 252, 160, 40],
    [1, 255, 250, 220],
  ]),
};

/** Colours for buy orders (`kauf`) and sell orders (`verkauf`). Both palettes begin with the same dark colour. */
export const SIDE_PALETTES: Readonly<Record<"kauf" | "verkauf", HeatPalette>> = {
  kauf: buildHeatPalette([
    [0, 11, 15, 23],
    [0.35, 12, 70, 38],
    [0.75, 22, 163, 74],
    [0.9, 74, 222, 128],
    [1, 220, 255, 230],
  ]),
  verkauf: buildHeatPalette([
    [0, 11, 15, 23],
    [0.35, 90, 18, 22],
    [0.75, 220, 38, 38],
    [0.9, 248, 113, 113],
    [1, 255, 225, 220],
  ]),
};

function buildHeatPalette(stops: readonly Stop[]): HeatPalette {
  const bytes = new Uint8Array(4 * 256);
  for (let index = 0; index < 256; index++) bytes.set([...colourAt(stops, index / 255), 255], 4 * index);
  const css = (index: number) => `rgb(${bytes.subarray(4 * index, 4 * index + 3).join(",")})`;
  return {
    lut: new Uint32Array(bytes.buffer),
    bg: css(0),
    legendStops: Array.from({ length: 9 }, (_, step) => css(Math.round((step / 8) * 255))),
  };
}

export function colourAt(stops: readonly Stop[], x: number): number[] {
  const next = Math.max(
    1,
    stops.findIndex(([at]) => at >= x),
  );
  const [from = [0, 0, 0, 0], to = from] = [stops[next - 1], stops[next]];
  const part = (x - from[0]) / (to[0] - from[0] || 1);
  return [1, 2, 3].map((channel) => Math.round((from[channel] ?? 0) * (1 - part) + (to[channel] ?? 0) * part));
}
