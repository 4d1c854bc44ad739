/** An economic event as it will turn out. */
export interface PlannedEvent {
  id: string;
  title: string;
  /** ms */
  at: number;
  country: string;
  impact: "hoch" | "mittel" | "niedrig" | "unbekannt";
  /** Figures with their unit, such as "0.3%". */
  expected?: string;
  previous?: string;
  actual?: string;
  /** How long after the event its figure comes. */
  figureAfterMs?: number;
  markets?: string[];
  /** Lies over the record that is sent: for what a source gets wrong, or means badly. */
  odd?: Record<string, unknown>;
}
