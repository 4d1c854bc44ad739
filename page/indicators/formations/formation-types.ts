import { isRecord } from "../../../src/page-api/is-record";
import { isPositive } from "../../state/numbers";

/** In this order everywhere; patterns of other timeframes aren't shown. */
export const FORMATION_TIMEFRAMES = ["M5", "M15", "M30", "H1", "H4", "D1", "W1", "MN"] as const;

export type Reife = "bestaetigt" | "entstehend" | "moeglich" | "invalidiert";
export type Richtung = "hoch" | "tief";

/** One pattern, as the lists name it. */
export interface FormationEntry {
  key: string;
  tf: string;
  typ: string;
  reife: Reife;
  vermerk?: "unbestaetigt" | "fehlausbruch";
}

export interface Point {
  /** Seconds. */
  time: number;
  price: number;
}

/** A line of two points, or a text at one. */
export interface FormationLine {
  id: string;
  formKey: string;
  timeframe: string;
  punkte: Point[];
  stil?: "solid";
  label?: string;
  invalidiert: boolean;
  /** It goes on to the right until it reaches a target or the other boundary. */
  projection?: { targets: readonly number[]; opposite?: [Point, Point] };
  /** Of a channel that was left. */
  broken?: Break;
  /** The timeframes that report the same break. */
  labelTfs?: string[];
}

export interface Break {
  time: number;
  richtung: Richtung;
}

/** Where one pattern leads. */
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

/** All that one answer of the server has to show. */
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

/** Both ends of a boundary. */
export function readBoundary(boundary: unknown): [Point, Point] | null {
  const { start, ende } = isRecord(boundary) && isRecord(boundary.punkte) ? boundary.punkte : {};
  const [first, second] = [readPoint(start), readPoint(ende)];
  return first && second ? [first, second] : null;
}

/** The price of a line at a time, also before and after its points. */
export const priceOn = ([start, end]: readonly [Point, Point], time: number): number =>
  start.price + ((end.price - start.price) / (end.time - start.time)) * (time - start.time);
