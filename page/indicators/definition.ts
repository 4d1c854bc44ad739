import type { Column, Study } from "../feeds/maths/study";

/** An indicator that charts can show: its lines, its parameters, its calculation and its look. */
export interface IndicatorDefinition {
  /** Stored in every instance as `defId`. The indicator's explanation has the same key. */
  id: string;
  label: string;
  shortName: string;
  category: IndicatorCategory;
  description: string;
  /** "overlay": drawn over the candles. "subpane": drawn in a pane below the candles. */
  target: "overlay" | "subpane";
  /** How to draw the slots that have no `stil`. */
  style: "line" | "multiline" | "cloud" | "dots" | "histogram";
  multipleAllowed?: boolean;
  /** The lines, histogram columns and dots of the indicator, in drawing order. */
  slots: readonly IndicatorSlot[];
  /** The parameters, in the order of the settings dialog. */
  params: readonly IndicatorParam[];
  thresholds?: readonly IndicatorThreshold[];
  fuellungen?: readonly IndicatorFill[];
  /** The fixed value range of the pane's axis. Default: the range of the values in view. */
  festerBereich?: { min: number; max: number };
  /** Labels each unbroken section of a line. `true`: labels the sections of all lines, each with its first value. */
  beschriftet?: true | RunLabelOptions;
  /**
   * True if the values don't determine the range of the pane's axis. Has no effect on overlays, which never change the
   * price axis.
   */
  ohneSkala?: boolean;
  /** Defines how the values are calculated, and returns what each slot shows. `Study` calculates the values later. */
  compute: (study: Study, params: IndicatorParams) => Readonly<Record<string, Column | SlotOutput>>;
}

/** What a slot (a line, histogram columns or dots) shows. Each function takes the index of a bar. */
export interface SlotOutput {
  value: Column;
  /** Returns the colour of a single histogram column or dot. Default: the colour of the slot. */
  colour?: (at: number) => string;
  /** Returns true if a new period begins at this bar. The line is interrupted there. */
  starts?: (at: number) => boolean;
  /** Draws the values this many bars later; a negative number draws them earlier. */
  shift?: number;
  /** The number of bars before the newest one whose values can still change when the newest bar changes. Default: 0. */
  reach?: number;
}

/** Reads the parameters of an instance by key. A missing or invalid value is replaced by the definition's default. */
export interface IndicatorParams {
  number(key: string): number;
  flag(key: string): boolean;
  choice(key: string): string;
  /** All stored values of the instance, including keys that the definition doesn't declare, such as `ankerZeit`. */
  readonly values: Readonly<Record<string, IndicatorValue>>;
}

export type IndicatorCategory = "trend" | "momentum" | "volatility" | "volume";

export interface IndicatorSlot {
  key: string;
  label: string;
  defaultColor: string;
  defaultWidth: number;
  colorable?: boolean;
  stil?: "balken" | "punkte";
}

export type IndicatorValue = number | string | boolean;

interface ParamBase {
  key: string;
  label: string;
}

export interface NumberParam extends ParamBase {
  type: "number";
  min: number;
  max: number;
  step: number;
  default: number;
}

/** A choice from a fixed list. The options can be anything, although the type is called "source". */
export interface ChoiceParam extends ParamBase {
  type: "source";
  options: readonly { value: string; label: string }[];
  default: string;
}

export interface BooleanParam extends ParamBase {
  type: "boolean";
  default: boolean;
}

export type IndicatorParam = NumberParam | ChoiceParam | BooleanParam;

/** A horizontal line at a fixed value of the indicator. Default for `stil`: "gestrichelt" (dashed). */
export interface IndicatorThreshold {
  value: number;
  label: string;
  color: string;
  stil?: "durchgezogen" | "gepunktet" | "gestrichelt";
}

/**
 * Fills the area between `oben` and `unten`. Each of them is the key of a slot (a line of the indicator) or a fixed
 * value. `farbeUmgekehrt` is the colour where `oben` lies below `unten`. Default: `farbe`.
 */
export interface IndicatorFill {
  oben: string | number;
  unten: string | number;
  farbe: string;
  farbeUmgekehrt?: string;
}

export interface RunLabelOptions {
  slots?: readonly string[];
  ohnePreis?: boolean;
  amEnde?: boolean;
  text?: Readonly<Record<string, string>>;
}
