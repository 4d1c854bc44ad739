import type { TextRoom } from "../../texts/text-room";
import type { Drawing } from "../drawing";
import type { PaneSize, Pixel } from "../place-drawing";

export interface DrawingState {
  drawing: Drawing;
  selected: boolean;
  hover?: boolean;
  /** A price as the chart writes it. */
  fmt(price: number): string;
  /** The colour behind the candles. */
  paper(): string;
}

/** Which point's time and which point's price a handle moves; null for neither. */
export interface Grip {
  zeit: 0 | 1 | null;
  preis: 0 | 1 | null;
}

export type DrawingHitResult =
  | { hit: false }
  | {
      hit: true;
      /** The whole drawing, one of its points, or another handle. */
      what: "body" | 0 | 1 | "griff";
      griff?: Grip;
      cursor: string;
    };

/** Paints in layout pixels. What it sets on the canvas is left so, and holds for nobody else. */
export type DrawShape = (
  canvas: CanvasRenderingContext2D,
  points: readonly Pixel[],
  state: DrawingState,
  size: PaneSize,
) => void;

/** Writes what belongs to a drawing, over all that is painted. */
export type WriteShape = (
  room: TextRoom,
  canvas: CanvasRenderingContext2D,
  points: readonly Pixel[],
  state: DrawingState,
) => void;

export type HitShape = (
  pointer: Pixel,
  points: readonly Pixel[],
  state: DrawingState,
  size: PaneSize,
) => DrawingHitResult;

export interface DrawingRenderer {
  draw: DrawShape;
  write?: WriteShape;
  hit: HitShape;
}

export const MISS: DrawingHitResult = { hit: false };
