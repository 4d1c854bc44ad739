/*
 * Turns a planned event into the record that is sent, depending on the time. The figures are
 * settled first, because the state, the version, the beginner's text and the model's rating all
 * derive from them.
 */
import { anfaengerOf } from "./beginner";
import { einordnungOf } from "./model";
import type { PlannedEvent } from "./planned-event";

export const CALENDAR_SOURCE = "Terminkalender";

/** The instruments whose prices an event affects, by country. */
const MARKETS: Record<string, string[]> = {
  US: ["EURUSD", "XAUUSD", "NAS100", "US30", "BTCUSD"],
  DE: ["EURUSD", "EURGBP", "DAX40"],
  EU: ["EURUSD", "EURGBP", "DAX40"],
  GB: ["GBPUSD", "EURGBP", "UK100"],
  JP: ["USDJPY", "JP225"],
  AU: ["AUDUSD", "AUDNZD"],
};

/**
 * Drops the unit: "195K" becomes 195 and "0.3%" becomes 0.3.
 */
const numberOf = (figure: string | null) => (figure === null ? null : Number.parseFloat(figure));

/** Returns the record of an event as the server would send it at the time `now`. */
export function recordOf(event: PlannedEvent, now: number, isExplained: boolean): Record<string, unknown> {
  const { id, title, at, country, impact, figureAfterMs = 0 } = event;
  // The figure may come later than the event. With `figureAfterMs` 60000 it is held back for a
  // minute after `at`, and the state is "noch_nicht_verfuegbar" meanwhile.
  const isOut = at + figureAfterMs <= now;
  // The `||` turns both false and a missing figure into null, so an event without a figure never
  // reports one.
  const figures = {
    erwartet: event.expected ?? null,
    vorher: event.previous ?? null,
    ist: (isOut && event.actual) || null,
  };
  // The event's own markets win, even an empty list. An unknown country has none.
  const markets = event.markets ?? MARKETS[country] ?? [];
  // The order of the spreads matters: `odd` comes last so that it can replace any field, including
  // the computed ones. The version rises to 2 once the figure is out.
  return {
    schicht: "kalender",
    eventId: id,
    zeitUtc: new Date(at).toISOString(),
    zeitGenau: true,
    titel: title,
    land: country,
    maerkte: markets,
    wirkung: impact,
    ...figures,
    quelleUrl: null,
    erwartetZahl: numberOf(figures.erwartet),
    istZahl: numberOf(figures.ist),
    istZustand: figures.ist ? "vorhanden" : at <= now ? "noch_nicht_verfuegbar" : "kuenftig",
    quelle: CALENDAR_SOURCE,
    quelleLizenz: null,
    receivedAtUtc: new Date(at - 7 * 86_400_000).toISOString(),
    verifizierung: "lizenzierte_agentur",
    version: figures.ist ? 2 : 1,
    ...(isExplained ? { anfaenger: anfaengerOf(title, figures, markets) } : {}),
    ...(figures.erwartet ? { einordnung: einordnungOf(event, figures, markets) } : {}),
    ...event.odd,
  };
}
