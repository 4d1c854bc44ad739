/** A line of the results table. The baseline is measured in the same run, because computers differ in speed. */
export interface Row {
  name: string;
  unit: "ms" | "MB" | "kB" | "%" | "fps" | "a minute" | "in all";
  /** Says in a few words what the baseline is. */
  against: string;
  measure(): Promise<{ value: number; baseline: number }>;
}
