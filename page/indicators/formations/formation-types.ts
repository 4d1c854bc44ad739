import { isRecord } from "../../../src/page-api/is-record";
import { isPositive } from "../../state/numbers";

/** The timeframes whose patterns are shown, in the order in which lists and menus show them. */
export const FORMATION_TIMEFRAMES = ["M5", "M15", "M30", "H1", "H4", "D1", "W1", "MN"] as const;

export type Reife = "bestaetigt" | "entstehend" | "moeglich" | "invalidiert";
export type Richtung = "hoch" | "tief";

/** A chart pattern that the user can select, so that the chart shows it. */
export interface FormationEntry {
  key: string;
  tf: string;
  typ: string;
  reife: Reife;
  vermerk?: "unbestaetigt" | "fehlausbruch";
}

export interface Point {
  /** The time in seconds, in the time zone of the chart's bars. */
  time: number;
  price: number;
}

/** A line between two points, or a text at one point. */
export interface FormationLine {
  id: string;
  formKey: string;
  timeframe: string;
  punkte: Point[];
  stil?: "solid";
  label?: string;
  invalidiert: boolean;
  /** Set if the line continues to the right, until it reaches one of the target prices or the opposite boundary. */
  projection?: { targets: readonly number[]; opposite?: [Point, Point] };
  /** Set if the line belongs to a channel that the price has left. */
  broken?: Break;
  /** Set only for the text at a break: all timeframes in which this break was found. */
  labelTfs?: string[];
}

export interface Break {
  time: number;
  richtung: Richtung;
}

/** A price that the market is expected to reach because of a pattern. */
export interface FormationTarget {
  formKey: string;
  timeframe: string;
  typ: string;
  preis: number;
  aktiv: boolean;
  richtung: Richtung;
}

export interface BrokenChannel {
  id: string;
  typ: string;
  tf: string;
  obere: [Point, Point];
  untere: [Point, Point];
  bruch: Break;
}

/** The chart patterns that the server has found for a symbol, with the lines and prices to draw. */
export interface FormationModel {
  symbol: string;
  entries: readonly FormationEntry[];
  lines: readonly FormationLine[];
  targets: readonly FormationTarget[];
  broken: readonly BrokenChannel[];
}

const LATEST_SECOND = 8.64e12;

export const isTime = (value: unknown): value is number =>
  typeof value === "number" && value > 0 && value <= LATEST_SECOND;

export function readPoint(point: unknown): Point | null {
  const { zeit, preis } = isRecord(point) ? point : {};
  return isTime(zeit) && isPositive(preis) ? { time: zeit, price: preis } : null;
}

/** Returns the start and the end of a boundary, or null if the boundary is invalid. */
export function readBoundary(boundary: unknown): [Point, Point] | null {
  const { start, ende } = isRecord(boundary) && isRecord(boundary.punkte) ? boundary.punkte : {};
  const [first, second] = [readPoint(start), readPoint(ende)];
  return first && second ? [first, second] : null;
}

/** Returns the price of a line at a given time. The time can also be before or after the two points. */
export const priceOn = ([start, end]: readonly [Point, Point], time: number): number =>
  start.price + ((end.price - start.price) / (end.time - start.time)) * (time - start.time);
