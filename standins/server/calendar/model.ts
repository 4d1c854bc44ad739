/*
 * Rates what an event means for each market. The scenarios cover a higher and a lower figure and
 * are always present; the verdict follows only once the actual figure is known, and uses the same
 * direction rule.
 */
import type { PlannedEvent } from "./planned-event";

interface Figures {
  erwartet: string | null;
  vorher: string | null;
  ist: string | null;
}

const CURRENCY: Record<string, string> = { US: "USD", DE: "EUR", EU: "EUR", GB: "GBP", JP: "JPY", AU: "AUD" };
/**
 * Gives the effect of a lower figure from that of a higher one. An unclear effect stays unclear.
 */
const OPPOSITE = { aufwaertsdruck: "abwaertsdruck", abwaertsdruck: "aufwaertsdruck", unklar: "unklar" } as const;

/**
 * Returns the expected effect of an event on each market. The model assumes that a higher figure lifts the country's
 * currency.
 */
export function einordnungOf({ at, country, impact }: PlannedEvent, figures: Figures, markets: readonly string[]) {
  // For US, USDJPY starts with USD and rises, EURUSD ends with it and falls, and NAS100 is
  // unclear.
  const higher = (market: string) => {
    const currency = CURRENCY[country] ?? "";
    if (market.startsWith(currency)) return "aufwaertsdruck";
    return market.endsWith(currency) ? "abwaertsdruck" : "unklar";
  };
  // Without a clear direction there is no strength to state.
  const direction = (wirkung: string) => ({ wirkung, modellstaerke: wirkung === "unklar" ? null : "mittel" });
  // `parseFloat` stops at the unit, so "0.6%" against "0.3%" gives about 0.3. Both figures must
  // have the same unit, and a forecast must exist, or the result is NaN; `recordOf` calls this
  // only with a forecast.
  const off = figures.ist ? Number.parseFloat(figures.ist) - Number.parseFloat(figures.erwartet ?? "") : 0;
  // The `figures.ist &&` fields remain null before publication, and so does `urteil`. An exact
  // match with the forecast is neutral for all markets.
  return {
    version: 2,
    regelVersion: "v2.2-2026-09-10",
    terminArt: "konjunktur",
    hinweis: "",
    grund: null,
    tatsache: {
      ...figures,
      istQuelle: figures.ist && "statistikamt",
      istStandUtc: null,
      datensatzStandUtc: new Date(at).toISOString(),
      istStatus: figures.ist && "amtlich",
      istErfasstUtc: figures.ist && new Date(at).toISOString(),
      istQuelleAnzeige: figures.ist && "Statistikamt",
    },
    gleichzeitig: [],
    szenarioBasis: { ueberraschungStufe: 3, modellgewicht: impact },
    szenarien: markets.map((markt) => ({
      markt,
      empfindlichkeit: 2,
      hoeher: direction(higher(markt)),
      niedriger: direction(OPPOSITE[higher(markt)]),
    })),
    urteil: figures.ist && {
      ueberraschung: off === 0 ? "wie_erwartet" : off > 0 ? "hoeher" : "niedriger",
      ueberraschungStufe: off === 0 ? 0 : 2,
      abweichung: off,
      einheit: null,
      modellgewicht: impact,
      maerkte: markets.map((markt) => ({
        markt,
        empfindlichkeit: 2,
        ...(off === 0
          ? { wirkung: "neutral", modellstaerke: null }
          : direction(off > 0 ? higher(markt) : OPPOSITE[higher(markt)])),
        grund: null,
      })),
    },
  };
}
