import type { PlannedEvent } from "./planned-event";
import { CALENDAR_SOURCE, recordOf } from "./record";

/** A record with any fields, so that unit tests can damage the sample answers in this file. */
export type Loose = Record<string, unknown>;

export const FROM = "2026-09-16T00:00:00.000Z";
export const TO = "2026-09-16T23:59:59.999Z";
export const NOON = Date.parse("2026-09-16T12:00:00.000Z");

/**
 * Returns the record that the server sends an hour after an event at noon. `event` replaces fields of the planned
 * event, not of the record.
 */
export const calendarEvent = (event: Partial<PlannedEvent> = {}, now = NOON + 3_600_000): Loose => {
  const figures = { expected: "0.3%", previous: "0.2%", actual: "0.6%" };
  const usual = { id: "cpi", title: "CPI m/m", at: NOON, country: "US", impact: "hoch", ...figures } as const;
  return recordOf({ ...usual, ...event }, now, true);
};

const STATUS = {
  aktiv: true,
  displayErlaubt: true,
  wirkungBelegt: true,
  letzterErfolgUtc: FROM,
  gesperrtBisUtc: null,
  letzterFehler: null,
  quarantaeneGrund: null,
};
export const CALENDAR: Loose = {
  ...STATUS,
  schicht: "kalender",
  quelle: CALENDAR_SOURCE,
  coverageVonUtc: null,
  coverageBisUtc: null,
};
export const TICKER: Loose = {
  ...STATUS,
  schicht: "news",
  quelle: "Ticker",
  letzterVersuchUtc: null,
  minAbstandSek: 60,
};

export const newsItem = (eventId: string, sourcePublishedAtUtc: string | null = "2026-09-16T08:00:00.000Z"): Loose => ({
  schicht: "news",
  eventId,
  titel: `News ${eventId}`,
  quelle: "Ticker",
  quelleUrl: null,
  quelleLizenz: null,
  land: null,
  maerkte: [],
  wirkung: "mittel",
  sourcePublishedAtUtc,
  receivedAtUtc: "2026-09-16T09:00:00.000Z",
  zeitUtc: null,
  zeitGenau: false,
  verifizierung: "lizenzierte_agentur",
  version: 1,
});

export const windowOf = (schicht: "kalender" | "news", ereignisse: Loose[], more: Loose = {}): Loose => ({
  von: FROM,
  bis: TO,
  schicht,
  zustand: ereignisse.length > 0 ? "vorhanden" : "leer_belegt",
  vollstaendigkeitBeansprucht: true,
  abdeckungBis: null,
  anzahl: ereignisse.length,
  ereignisse,
  quellen: [CALENDAR, TICKER],
  ...more,
});
