/** One line of the table. The baseline is built in the same run, as machines differ. */
export interface Row {
  name: string;
  unit: "ms" | "MB" | "kB" | "%" | "fps" | "a minute" | "in all";
  /** What the baseline is, in a few words. */
  against: string;
  measure(): Promise<{ value: number; baseline: number }>;
}
