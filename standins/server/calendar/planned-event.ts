/** An economic event, including the figure that will be published. */
export interface PlannedEvent {
  id: string;
  title: string;
  /** The time of the event, in ms. */
  at: number;
  country: string;
  impact: "hoch" | "mittel" | "niedrig" | "unbekannt";
  /** The figures include their unit, for example "0.3%". */
  expected?: string;
  previous?: string;
  actual?: string;
  /** The time in ms from the event until its figure is published. Default: 0. */
  figureAfterMs?: number;
  markets?: string[];
  /** Replaces fields of the record that is sent, to simulate wrong or malicious data. */
  odd?: Record<string, unknown>;
}
