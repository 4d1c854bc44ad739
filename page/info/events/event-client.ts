import { refusalOf } from "../../../src/page-api/refusal";
import { type ApiError, apiClient, soonOrFailed, untilAborted } from "../../state/server/api-client";
import { clockStampOf, steadyNow, worldTime } from "../../state/when";
import { type CalendarEvent, type CalendarWindow, validateCalendarWindow } from "./calendar-window";
import { isInstant } from "./checks";
import type { Layer } from "./event-window";
import { addDays, eventWindowFromDate, localDateString, newsWindowFromDays, type TimeWindow } from "./local-dates";
import { type NewsWindow, validateNewsWindow } from "./news-window";

export type EventFailure =
  /** The caller has aborted the request, so there is nothing to report. */
  | { ok: false; reason: "aborted" }
  /** The server has received too many requests. Until `retryAt` (ms), no further requests are sent. */
  | { ok: false; reason: "rate_limited"; retryAt: number }
  | { ok: false; reason: "auth" | "offline" | "invalid" };
export type EventWindowResult<W> = { ok: true; window: W } | EventFailure;

const EVENT_FETCH_TIMEOUT_MS = 15_000;
/**
 * The time limit for requests that also ask for explanations of the events. The limit is longer, because the server may
 * have to write the explanations first.
 */
const EXPLANATION_TIMEOUT_MS = 100_000;
const NEWS_FETCH_LIMIT = 1500;
const SHORTEST_PAUSE_S = 60;

const ABORTED: EventFailure = { ok: false, reason: "aborted" };
const INVALID: EventFailure = { ok: false, reason: "invalid" };

// After the server has reported too many requests, no further requests are sent before these times. Panels, banner and
// explanations share the two limits. The times are measured by `steadyNow`, so changing the computer's clock has no
// effect.
let calendarGateUntil = 0;
let newsGateUntil = 0;

export async function fetchCalendarWindow(
  { von, bis }: TimeWindow,
  signal?: AbortSignal,
  withExplanation = false,
): Promise<EventWindowResult<CalendarWindow>> {
  if (signal?.aborted) return ABORTED;
  if (steadyNow() < calendarGateUntil) return rateLimited(calendarGateUntil);
  const more = { limit: "5000", vertrag: "2.3", ...(withExplanation ? { erklaerung: "1" } : {}) };
  const limitMs = withExplanation ? EXPLANATION_TIMEOUT_MS : EVENT_FETCH_TIMEOUT_MS;
  try {
    const answer = await soonOrFailed(apiClient.get(pathOf("kalender", { von, bis }, more), signal), limitMs);
    if (signal?.aborted) return ABORTED;
    const window = validateCalendarWindow(answer, von, bis);
    return window ? { ok: true, window } : INVALID;
  } catch (error) {
    if (signal?.aborted) return ABORTED;
    if (refusalOf(error)?.status === 429) calendarGateUntil = steadyNow() + pauseOf(error);
    return failureOf(error, calendarGateUntil);
  }
}

/** Fetches the news of the last `days` days. */
export async function fetchNewsWindow(days: number, signal?: AbortSignal): Promise<EventWindowResult<NewsWindow>> {
  if (signal?.aborted) return ABORTED;
  let asked: TimeWindow;
  try {
    asked = newsWindowFromDays(days, worldTime());
  } catch {
    return INVALID;
  }
  if (steadyNow() < newsGateUntil) return rateLimited(newsGateUntil);
  const request = apiClient.get(pathOf("news", asked, { limit: String(NEWS_FETCH_LIMIT) }));
  // Store a rate limit even if the caller has aborted the request.
  const noted = request.catch((error) => {
    noteNewsRateLimit(error);
    throw error;
  });
  try {
    const answer = await soonOrFailed(untilAborted(noted, signal), EVENT_FETCH_TIMEOUT_MS);
    if (signal?.aborted) return ABORTED;
    const window = validateNewsWindow(answer, asked.von, asked.bis);
    if (!window || window.ereignisse.length > NEWS_FETCH_LIMIT) return INVALID;
    // The server returns at most `NEWS_FETCH_LIMIT` items. So if it has returned this many, further news may be
    // missing.
    const incomplete = window.incomplete || window.ereignisse.length === NEWS_FETCH_LIMIT;
    return { ok: true, window: { ...window, incomplete } };
  } catch (error) {
    return signal?.aborted ? ABORTED : failureOf(error, newsGateUntil);
  }
}

/** Fetches the events of whole local days, beginning with `date`. */
export async function fetchEventDays(
  date: string,
  days: number,
  signal?: AbortSignal,
): Promise<EventWindowResult<CalendarWindow>> {
  try {
    return await fetchCalendarWindow(eventWindowFromDate(date, days), signal);
  } catch {
    return INVALID;
  }
}

/** Fetches the events of yesterday, today and tomorrow. */
export const fetchNearDays = (signal?: AbortSignal) => fetchEventDays(addDays(localDateString(), -1), 3, signal);

/** Fetches all events at the time of the given event, with their explanations. */
export async function fetchEventExplanation(
  { zeitUtc }: Pick<CalendarEvent, "zeitUtc">,
  signal?: AbortSignal,
): Promise<EventWindowResult<CalendarWindow>> {
  if (!isInstant(zeitUtc)) return INVALID;
  const beside = (ms: number) => new Date(Date.parse(zeitUtc) + ms).toISOString();
  return fetchCalendarWindow({ von: beside(-1), bis: beside(1) }, signal, true);
}

const pathOf = (schicht: Layer, { von, bis }: TimeWindow, more: Record<string, string>) =>
  `/api/market/ereignisse?${new URLSearchParams({ von, bis, schicht, ...more })}`;

/**
 * If the server has received too many requests (status 429), stores until when no news may be requested. If several
 * responses demand a pause, the pause that ends last counts.
 */
function noteNewsRateLimit(error: unknown): void {
  if (refusalOf(error)?.status === 429) newsGateUntil = Math.max(newsGateUntil, steadyNow() + pauseOf(error));
}

function pauseOf(error: unknown): number {
  const seconds = (error as ApiError).data?.resetSeconds;
  const isUsable = typeof seconds === "number" && Number.isFinite(seconds) && seconds >= 0;
  return Math.ceil(Math.max(SHORTEST_PAUSE_S, isUsable ? seconds : 0) * 1000);
}

function failureOf(error: unknown, gateUntil: number): EventFailure {
  const status = refusalOf(error)?.status;
  if (status === 429) return rateLimited(gateUntil);
  return { ok: false, reason: status === 401 || status === 403 ? "auth" : "offline" };
}

const rateLimited = (gateUntil: number): EventFailure => ({
  ok: false,
  reason: "rate_limited",
  retryAt: Math.min(Number.MAX_SAFE_INTEGER, Math.ceil(clockStampOf(gateUntil))),
});
