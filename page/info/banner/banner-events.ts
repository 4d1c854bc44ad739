import { instrumentOf } from "../../state/accounts/symbols/instrument";
import type { CalendarEvent, CalendarWindow } from "../events/calendar-window";
import type { EventClassification } from "../events/classification";
import { confirmedImpacts, type Impact } from "../events/event-window";

/** A calendar event with the fields that the countdown needs. */
export interface BannerEvent {
  id: string;
  /** The time in ms. Null if the exact time isn't known. */
  time: number | null;
  country: string;
  title: string;
  impact: "high" | "medium" | "low" | "unknown";
  /** True if the source itself states the impact. False if editors have estimated it. */
  impactConfirmed: boolean;
  forecastStr: string | null;
  previousStr: string | null;
  actualStr: string | null;
  forecast: number | null;
  actual: number | null;
  released: boolean;
  markets: string[];
  explanation: string | null;
  /** Explains the released figure in plain words. Null before the release. */
  interpretation: string | null;
  scenarios: { better: string; worse: string } | null;
  einordnung: EventClassification | null;
}

export type CountdownStatus = "past" | "active" | "imminent" | "warning" | "watch" | "upcoming";

/** How long an event is shown after its time. */
export const ACTIVE_MS = 30 * 60_000;
const IMMINENT_MS = 5 * 60_000;
/** Events within this time count as simultaneous, because they move the markets together. */
const SIMULTANEOUS_WINDOW_MS = 120_000;

const IMPACT: Record<Impact, BannerEvent["impact"]> = {
  hoch: "high",
  mittel: "medium",
  niedrig: "low",
  unbekannt: "unknown",
};

export function toBannerEvents({ ereignisse, quellen }: CalendarWindow): BannerEvent[] {
  const isConfirmed = confirmedImpacts(quellen);
  return ereignisse.map((event) => toBannerEvent(event, isConfirmed(event)));
}

function toBannerEvent(event: CalendarEvent, impactConfirmed: boolean): BannerEvent {
  const explanation = event.anfaenger?.erklaerung ?? null;
  const released = event.istZustand === "vorhanden";
  return {
    id: event.eventId,
    time: event.zeitGenau && event.zeitUtc ? Date.parse(event.zeitUtc) : null,
    country: event.land ?? "",
    title: event.titel,
    impact: IMPACT[event.wirkung],
    impactConfirmed,
    forecastStr: event.erwartet,
    previousStr: event.vorher,
    actualStr: event.ist,
    forecast: event.erwartetZahl,
    actual: event.istZahl,
    released,
    markets: event.maerkte,
    explanation: explanation && `${explanation.wasPassiert} ${explanation.warumWichtig}`,
    interpretation: (released && explanation?.einordnung) || null,
    scenarios: explanation && { better: explanation.tendenz.hoeher, worse: explanation.tendenz.niedriger },
    einordnung: event.einordnung ?? null,
  };
}

export function countdownStatus(eventMs: number, now: number): { secondsToEvent: number; status: CountdownStatus } {
  const secondsToEvent = Math.round((eventMs - now) / 1000);
  return { secondsToEvent, status: statusAt(secondsToEvent) };
}

function statusAt(seconds: number): CountdownStatus {
  if (seconds < -ACTIVE_MS / 1000) return "past";
  if (seconds < 0) return "active";
  if (seconds < IMMINENT_MS / 1000) return "imminent";
  if (seconds < 900) return "warning";
  return seconds < 3600 ? "watch" : "upcoming";
}

interface BannerGroup {
  haupt: BannerEvent;
  gleichzeitig: BannerEvent[];
}

/**
 * Returns the event to show and its simultaneous events, sorted by importance. An event is shown until half an hour
 * after its time. It is replaced earlier if an event of at least the same importance begins within 5 minutes.
 */
export function pickBannerEvents(
  events: readonly BannerEvent[],
  now: number,
  favourites: readonly string[] = [],
  withLowImpact = false,
): BannerGroup | null {
  const candidates = events
    .flatMap((event) => (event.time === null ? [] : [{ event, time: event.time }]))
    .filter(({ event, time }) => (withLowImpact || event.impact !== "low") && now - time < ACTIVE_MS);
  const first = Math.min(...candidates.map(({ time }) => time));
  const [haupt, ...gleichzeitig] = candidates
    .filter(({ time }) => time - first <= SIMULTANEOUS_WINDOW_MS)
    .sort((a, b) => a.time - b.time)
    .map(({ event }) => ({ event, rank: rankOf(event), relevance: eventRelevance(event, favourites) }))
    .sort((a, b) => b.rank - a.rank || b.relevance - a.relevance || a.event.title.localeCompare(b.event.title))
    .map(({ event }) => event);
  if (!haupt) return null;
  const isOver = first < now;
  const due = candidates.filter(
    ({ event, time }) =>
      time > first + SIMULTANEOUS_WINDOW_MS && time - now < IMMINENT_MS && rankOf(event) >= rankOf(haupt),
  );
  if (!isOver || due.length === 0) return { haupt, gleichzeitig };
  const next = Math.min(...due.map(({ time }) => time));
  const later = candidates.filter(({ time }) => time >= next).map(({ event }) => event);
  return pickBannerEvents(later, now, favourites, withLowImpact);
}

const rankOf = ({ impact }: BannerEvent) => (impact === "high" ? 2 : impact === "medium" ? 1 : 0);

const KEY_EVENT_PATTERN =
  /non-farm|nonfarm|payroll|unemployment rate|cpi|core pce|fomc|federal funds|interest rate|rate decision|gdp|ism manufacturing|ism services|retail sales/i;

/** Returns a number that is higher for events that matter more to this user. */
export function eventRelevance(
  { impact, title, markets, country }: Pick<BannerEvent, "impact" | "title" | "markets" | "country">,
  favourites: readonly string[],
): number {
  const own = new Set(favourites.map((symbol) => instrumentOf(symbol).own));
  const hits = markets.filter((market) => own.has(instrumentOf(market).own)).length;
  return (
    (impact === "high" ? 100 : impact === "medium" ? 50 : 0) +
    (KEY_EVENT_PATTERN.test(title) ? 30 : 0) +
    10 * Math.min(3, hits) +
    (country === "US" || country === "USD" ? 5 : 0)
  );
}
