/** What a trader should know of an indicator. These texts are German in every language, as are the indicators' names. */
export interface IndicatorExplanation {
  /** What it shows. */
  was: string;
  /** How it is computed, with the catalogue's default values. */
  berechnung: string;
  /** The usual ways to read it. */
  lesen: readonly string[];
  /** Where it misleads. */
  grenzen: string;
}

/** By the catalogue's ids. */
export type Explanations = Readonly<Record<string, IndicatorExplanation>>;
