import type { Column, Study } from "../feeds/maths/study";

/** What a chart indicator is: its lines, its parameters, its maths and its drawing aids. The catalogue lists all of them. */
export interface IndicatorDefinition {
  /** Kept in every instance as `defId`; also the key of its explanation. */
  id: string;
  label: string;
  shortName: string;
  category: IndicatorCategory;
  description: string;
  /** Over the candles, or in a pane below them. */
  target: "overlay" | "subpane";
  /** How slots without an own `stil` are drawn. */
  style: "line" | "multiline" | "cloud" | "dots" | "histogram";
  multipleAllowed?: boolean;
  /** In drawing order. */
  slots: readonly IndicatorSlot[];
  /** In the order of the settings dialog. */
  params: readonly IndicatorParam[];
  thresholds?: readonly IndicatorThreshold[];
  fuellungen?: readonly IndicatorFill[];
  /** The fixed value range of its pane. */
  festerBereich?: { min: number; max: number };
  /** Labels at each continuous run of a slot's line; `true` is all slots with the value at the run's start. */
  beschriftet?: true | RunLabelOptions;
  /** Its lines never widen the price scale. */
  ohneSkala?: boolean;
  /** Lays out the columns of an instance and answers what each slot shows of them; the values themselves come later. */
  compute: (study: Study, params: IndicatorParams) => Readonly<Record<string, Column | SlotOutput>>;
}

/** What a slot shows, by the index of the bar. */
export interface SlotOutput {
  value: Column;
  /** The colour of a single point. */
  colour?: (at: number) => string;
  /** A new period begins here. */
  starts?: (at: number) => boolean;
  /** Drawn so many bars later, or earlier when negative. */
  shift?: number;
  /** The newest bar decides over so many bars before it as well, and over itself alone where nothing is said. */
  reach?: number;
}

/** The parameters of an instance, by their keys. */
export interface IndicatorParams {
  number(key: string): number;
  flag(key: string): boolean;
  choice(key: string): string;
  /** All that the instance holds, also what the definition doesn't declare. */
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

/** Any choice from a fixed list, not only of a price source. */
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

/** A fixed level on the indicator's scale; dashed unless `stil` says otherwise. */
export interface IndicatorThreshold {
  value: number;
  label: string;
  color: string;
  stil?: "durchgezogen" | "gepunktet" | "gestrichelt";
}

/** Between two slots or fixed values; the second colour is for where they have crossed. */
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
