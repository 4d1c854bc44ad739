/*
 * Answers the two requests for events and for price reactions. The generated events of the
 * requested days are joined with those that a caller adds through `plan` or `news`, and `recordOf`
 * turns calendar events into records for the current clock time. `plan` can also shift the
 * market's prices, which `reaction` then measures.
 */
import type { PriceProcess } from "../../market";
import type { Clock } from "../../types";
import { type Call, isoTime, type Routes, refuse, text } from "../routes";
import { eventsOf } from "./daily-events";
import { NEWS_SOURCE, newsOf } from "./daily-news";
import type { PlannedEvent } from "./planned-event";
import { CALENDAR_SOURCE, recordOf } from "./record";

type Layer = "kalender" | "news";

/** Simulates the server's economic calendar and news. */
export interface EventDesk {
  readonly routes: Routes;
  /**
   * Adds an event to the daily ones. `moves` says how the event changes prices: { XAUUSD: -40 } lowers the gold price
   * by 40 dollars.
   */
  plan(event: Partial<PlannedEvent> & Pick<PlannedEvent, "title" | "at">, moves?: Record<string, number>): void;
  /** News items in addition to the daily ones, in the format of the server's answer. */
  readonly news: Record<string, unknown>[];
}

const DAY = 86_400_000;

/**
 * Both lists live as long as the desk. `news` is handed out itself, so an item pushed into it
 * appears in the next answer.
 */
export function createEventDesk(market: PriceProcess, clock: Clock): EventDesk {
  const planned: PlannedEvent[] = [];
  const news: Record<string, unknown>[] = [];

  function calendarOf(days: readonly number[], isExplained: boolean) {
    const now = clock.now();
    // Planned events are added whatever their day; the window filter removes those outside.
    return [...days.flatMap(eventsOf), ...planned].map((event) => recordOf(event, now, isExplained));
  }

  function eventWindow({ query }: Call) {
    const [von, bis, schicht] = [text(query.get("von")), text(query.get("bis")), query.get("schicht")];
    const [start, end] = [Date.parse(von), Date.parse(bis)];
    // A missing or unreadable date is NaN here, so it is refused before it can reach the day
    // count.
    if (!start || !end || (schicht !== "kalender" && schicht !== "news")) return refuse(400, "invalid_params");
    const first = Math.floor(start / DAY);
    // Counts both end days: a window within one day gives length 1.
    const days = Array.from({ length: Math.floor(end / DAY) - first + 1 }, (_, at) => first + at);
    // The mere presence of `erklaerung` asks for the beginner's texts; its value is not read.
    const events =
      schicht === "kalender" ? calendarOf(days, query.has("erklaerung")) : [...days.flatMap(newsOf), ...news];
    // Without a limit, or with 0, `slice` gets undefined and keeps all. The limit counts in the
    // order of building, before the answer reverses the list.
    const inside = events
      .filter(({ zeitUtc }) => {
        // An unreadable time gives NaN, for which both comparisons are false. The negated test
        // therefore keeps such a record, which a caller may have added on purpose.
        const time = Date.parse(String(zeitUtc));
        return !(time < start || time > end);
      })
      .slice(0, Number(query.get("limit")) || undefined);
    return {
      body: {
        von,
        bis,
        schicht,
        zustand: inside.length > 0 ? "vorhanden" : "leer_belegt",
        vollstaendigkeitBeansprucht: true,
        abdeckungBis: bis,
        anzahl: inside.length,
        ereignisse: inside.toReversed(),
        // The server lists all its sources, also those of the other layer.
        quellen: (["kalender", "news"] as const).map((layer) => source(layer, clock.now())),
      },
    };
  }

  /** Returns how far the price of each market has moved since the time `seit`. */
  function reaction({ query }: Call) {
    const since = Number(query.get("seit"));
    const now = clock.now();
    const middle = (symbol: string, at: number) => {
      const quote = market.quote(symbol, at);
      return quote && (quote.bid + quote.ask) / 2;
    };
    const reaktionen = text(query.get("symbole"))
      .split(",")
      .flatMap((symbol) => {
        // The first price is taken 1 ms before `seit`, so that a jump at `seit` itself counts.
        const [vor, jetzt] = [middle(symbol, since - 1), middle(symbol, now)];
        // A symbol without a price is left out of the answer; the others are still sent.
        if (!vor || !jetzt) return [];
        // High and low come from these two prices only, not from the path between them. From 2000
        // to 1960, `pct` is -2.
        const [hoch, tief] = [Math.max(vor, jetzt), Math.min(vor, jetzt)];
        return [{ symbol, vor, jetzt, pct: (jetzt / vor - 1) * 100, hoch, tief, standIso: isoTime(now) }];
      });
    return { body: { reaktionen } };
  }

  return {
    routes: { "GET /api/market/ereignisse": eventWindow, "GET /api/market/reaktion": reaction },
    news,
    plan(event, moves = {}) {
      // The given event is spread last, so its fields replace the default id, country and impact.
      planned.push({ id: `geplant-${planned.length}`, country: "US", impact: "hoch", ...event });
      for (const [name, by] of Object.entries(moves)) {
        const digits = market.listing(name)?.digits ?? 0;
        // The shift is in the smallest price steps: -40 at 2 digits becomes -4000. Unknown markets
        // are skipped.
        market.path(name)?.shift(event.at, Math.round(by * 10 ** digits));
      }
    },
  };
}

function source(layer: Layer, now: number) {
  const fetched = new Date(now - (now % 60_000)).toISOString();
  const common = {
    schicht: layer,
    aktiv: true,
    displayErlaubt: true,
    letzterErfolgUtc: fetched,
    gesperrtBisUtc: null,
    letzterFehler: null,
    quarantaeneGrund: null,
  };
  return layer === "kalender"
    ? { ...common, quelle: CALENDAR_SOURCE, coverageVonUtc: null, coverageBisUtc: null }
    : { ...common, quelle: NEWS_SOURCE, wirkungBelegt: false, letzterVersuchUtc: fetched, minAbstandSek: 60 };
}
