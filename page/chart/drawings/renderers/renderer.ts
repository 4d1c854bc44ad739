import type { TextRoom } from "../../texts/text-room";
import type { Drawing } from "../drawing";
import type { PaneSize, Pixel } from "../place-drawing";

export interface DrawingState {
  drawing: Drawing;
  selected: boolean;
  hover?: boolean;
  /** Formats a price like the chart's price axis. */
  fmt(price: number): string;
  /** Returns the colour behind the candles. */
  paper(): string;
}

/**
 * Says what a handle changes: `zeit` is the index of the point whose time changes, `preis` the index of the point whose
 * price changes. Null if no time or no price changes.
 */
export interface Grip {
  zeit: 0 | 1 | null;
  preis: 0 | 1 | null;
}

export type DrawingHitResult =
  | { hit: false }
  | {
      hit: true;
      /** What was hit: the whole drawing, its first or second point, or another handle. */
      what: "body" | 0 | 1 | "griff";
      griff?: Grip;
      cursor: string;
    };

/**
 * Paints a drawing, in CSS px. The function needn't restore the canvas's settings, because each drawing sets its own.
 */
export type DrawShape = (
  canvas: CanvasRenderingContext2D,
  points: readonly Pixel[],
  state: DrawingState,
  size: PaneSize,
) => void;

/** Writes the texts of a drawing. Texts are above everything that is painted. */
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
