/**
 * What a trader should know about an indicator. Like the names of the indicators, these texts are always German,
 * whatever language the user has chosen.
 */
export interface IndicatorExplanation {
  /** What the indicator shows. */
  was: string;
  /** How the indicator is calculated, with the default values from the catalogue. */
  berechnung: string;
  /** How traders usually read the indicator. */
  lesen: readonly string[];
  /** In which situations the indicator is misleading. */
  grenzen: string;
}

/** The explanations by the indicators' ids. */
export type Explanations = Readonly<Record<string, IndicatorExplanation>>;
