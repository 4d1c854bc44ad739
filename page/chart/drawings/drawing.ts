import { isRecord } from "../../../src/page-api/is-record";
import { isPositive } from "../../state/numbers";
import type { LinkGroup } from "../../state/types";
import type { DrawingTool } from "../../state/workspace/chart-tools-store";

export type DrawingType = DrawingTool;

export interface DrawingPoint {
  /** The time in UTC seconds. */
  time: number;
  price: number;
}

/** A drawing that the user has made. If an optional field is missing, the default of the drawing's type applies. */
export interface Drawing {
  id: string;
  type: DrawingType;
  panelId: string;
  symbol: string;
  points: DrawingPoint[];
  color: string;
  /** The time of creation, in UTC ms. */
  createdAt: number;
  /** True if the other charts of the panel's link group also show the drawing. */
  sync?: boolean;
  locked?: boolean;
  width?: number;
  lineStyle?: "solid" | "dashed" | "dotted";
  opacity?: number;
  extendLeft?: boolean;
  extendRight?: boolean;
  fillColor?: string;
  fillOpacity?: number;
  /** The Fibonacci levels. An empty list means no levels; without a list, the default levels are drawn. */
  fibLevels?: number[];
  fibFill?: boolean;
  fibExtendRight?: boolean;
}

export const DRAWING_DEFAULT_COLORS: Readonly<Record<DrawingType, string>> = {
  horizontal: "#f4ba34",
  vertical: "#f4ba34",
  trendline: "#3b82f6",
  ray: "#3b82f6",
  arrow: "#ef4444",
  fib: "#9869f7",
  rectangle: "#22c55e",
};

export const FIB_LEVELS_DEFAULT: readonly number[] = [0, 0.236, 0.382, 0.5, 0.618, 0.786, 1];
export const FIB_LEVELS_SELECTABLE: readonly number[] = [
  -0.618, -0.236, 0, 0.236, 0.382, 0.5, 0.618, 0.786, 1, 1.272, 1.618, 2, 2.618,
];

const isDrawingType = (value: unknown): value is DrawingType =>
  typeof value === "string" && Object.hasOwn(DRAWING_DEFAULT_COLORS, value);

export const drawingPointCount = (type: DrawingType): 1 | 2 => (type === "horizontal" || type === "vertical" ? 1 : 2);

export function isValidDrawing(value: unknown): value is Drawing {
  if (!isRecord(value) || !isDrawingType(value.type)) return false;
  const { id, type, panelId, symbol, color, points } = value;
  return (
    typeof id === "string" &&
    id !== "" &&
    [panelId, symbol, color].every((text) => typeof text === "string") &&
    Array.isArray(points) &&
    points.length === drawingPointCount(type) &&
    points.every((point) => isRecord(point) && Number.isFinite(point.time) && Number.isFinite(point.price))
  );
}

type Style = Omit<Drawing, "id" | "type" | "panelId" | "symbol" | "points" | "color" | "createdAt">;

const isFlag = (value: unknown) => typeof value === "boolean";
const IS_SOUND: Readonly<Record<keyof Style, (value: unknown) => boolean>> = {
  sync: isFlag,
  locked: isFlag,
  width: isPositive,
  lineStyle: (value) => value === "solid" || value === "dashed" || value === "dotted",
  opacity: Number.isFinite,
  extendLeft: isFlag,
  extendRight: isFlag,
  fillColor: (value) => typeof value === "string",
  fillOpacity: Number.isFinite,
  fibLevels: (value) => Array.isArray(value) && value.every(Number.isFinite),
  fibFill: isFlag,
  fibExtendRight: isFlag,
};

/** Removes optional fields with invalid values, because drawings can come from storage and from other computers. */
export function withSoundStyle(drawing: Drawing): Drawing {
  const unsound = (Object.keys(IS_SOUND) as (keyof Style)[]).filter(
    (field) => drawing[field] !== undefined && !IS_SOUND[field](drawing[field]),
  );
  if (unsound.length === 0) return drawing;
  const sound = { ...drawing };
  for (const field of unsound) delete sound[field];
  return sound;
}

/**
 * Returns true if a panel with this symbol shows the drawing. A drawing is shown in its own panel and, if it has
 * `sync`, also in the other panels of the same link group.
 */
export function drawingVisibleInPanel(
  drawing: Pick<Drawing, "panelId" | "symbol" | "sync">,
  panelId: string,
  symbol: string,
  panelGroups: Readonly<Record<string, LinkGroup>>,
): boolean {
  if (drawing.symbol !== symbol) return false;
  if (drawing.panelId === panelId) return true;
  const group = panelGroups[panelId] ?? "none";
  return drawing.sync === true && group !== "none" && panelGroups[drawing.panelId] === group;
}

export type StyledDrawing = Omit<Drawing, "points">;
