import { expect, test } from "vitest";
import {
  CALENDAR,
  calendarEvent,
  FROM,
  type Loose,
  newsItem,
  TICKER,
  TO,
  windowOf,
} from "../../../standins/server/calendar/sample-windows";
import { type CalendarWindow, validateCalendarWindow } from "./calendar-window";
import { isInstant } from "./checks";
import { addDays, eventWindowFromDate, isValidDateText } from "./local-dates";
import { validateNewsWindow } from "./news-window";

const calendar = (events: Loose[], more?: Loose) =>
  validateCalendarWindow(windowOf("kalender", events, more), FROM, TO);
const news = (events: Loose[], more?: Loose) => validateNewsWindow(windowOf("news", events, more), FROM, TO);
const first = (window: CalendarWindow | null) => window?.ereignisse[0];

test("a sound calendar comes through whole, with its explanation and classification", () => {
  const window = calendar([calendarEvent()]);
  expect(window).toMatchObject({ incomplete: false, quellen: [{ schicht: "kalender" }] });
  expect(first(window)).toEqual(calendarEvent());
  expect(calendar([])).toMatchObject({ ereignisse: [], incomplete: false });
  expect(calendar([], { zustand: "unsicher" })).toMatchObject({ incomplete: true });
});

test.each<[string, Loose, Loose?]>([
  ["a time without milliseconds", { zeitUtc: "2026-09-16T12:00:00Z" }],
  ["a time outside the window", { zeitUtc: "2026-09-17T12:00:00.000Z" }],
  ["an exact time that is missing", { zeitUtc: null }],
  ["a figure that isn't there", { ist: "" }],
  ["an unknown impact", { wirkung: "riesig" }],
  ["a source that the window doesn't list", { quelle: "Ticker" }],
  ["a country that is none", { land: "USA" }],
  ["another window", {}, { bis: "2026-09-17T23:59:59.999Z" }],
  ["a wrong count", {}, { anzahl: 2 }],
  ["a source without its state", {}, { quellen: [{ ...CALENDAR, letzterFehler: undefined }] }],
  ["events of a day that is empty", {}, { zustand: "leer_belegt" }],
])("one fault voids the calendar: %s", (_fault, odd, more) => {
  expect(calendar([calendarEvent({ odd })], more)).toBeNull();
});

test("no event twice, and no more than the server may send", () => {
  const many = (count: number) => Array.from({ length: count }, (_, at) => calendarEvent({ id: `${at}` }));
  expect(calendar([calendarEvent(), calendarEvent()])).toBeNull();
  expect(calendar(many(5000))).toMatchObject({ incomplete: true });
  expect(calendar(many(5001))).toBeNull();
});

const sound = calendarEvent();
const model = sound.einordnung as Loose & { tatsache: Loose; urteil: Loose & { maerkte: Loose[] }; szenarien: Loose[] };
const markets = model.urteil.maerkte;

test.each<[string, Loose]>([
  ["made for another figure", { tatsache: { ...model.tatsache, ist: "0.5%" } }],
  ["with a part of the provenance", { tatsache: { ...model.tatsache, istErfasstUtc: undefined } }],
  ["official without a source", { tatsache: { ...model.tatsache, istQuelle: "md_kalender" } }],
  ["of other rules", { regelVersion: "v3" }],
  ["with scenarios that rest on nothing", { szenarioBasis: null }],
  ["with a market twice", { szenarien: [model.szenarien[0], model.szenarien[0]] }],
  ["neutral and yet strong", { urteil: { ...model.urteil, maerkte: [{ ...markets[0], wirkung: "neutral" }] } }],
  ["sure of itself without the context", { grund: "kontext_unvollstaendig" }],
])("an unsound classification goes, its event stays: %s", (_fault, change) => {
  expect(first(calendar([{ ...sound, einordnung: { ...model, ...change } }]))).toMatchObject({
    titel: "CPI m/m",
    einordnung: null,
  });
});

test("an explanation of older figures goes, the rest of its block stays", () => {
  const changed = calendarEvent({ odd: { ist: "0.7%" } });
  expect(first(calendar([changed]))?.anfaenger).toMatchObject({ erklaerung: null, artHinweis: expect.any(String) });
  const broken = calendarEvent({ odd: { anfaenger: { zahlen: {} } } });
  expect(first(calendar([broken]))?.anfaenger).toBeNull();
});

test("news come newest first, by their receipt where nobody knows when they were published", () => {
  const window = news([newsItem("b"), newsItem("a"), newsItem("c", null)]);
  expect(window?.ereignisse.map(({ eventId }) => eventId)).toEqual(["c", "a", "b"]);
  expect(news([newsItem("a")], { quellen: [TICKER, TICKER] })).toBeNull();
  expect(news([], { zustand: "keine_quelle" })).toBeNull();
  expect(news([], { zustand: "keine_quelle", quellen: [] })).toMatchObject({ incomplete: true });
  expect(news([], { quellen: [] })).toBeNull();
  expect(validateNewsWindow(windowOf("news", [], { bis: FROM }), FROM, FROM)).toBeNull();
});

test("dates are those of the calendar", () => {
  expect(addDays("2024-02-28", 1)).toBe("2024-02-29");
  expect(addDays("2024-01-01", -1)).toBe("2023-12-31");
  expect([addDays("2024-13-01", 1), addDays("2024-01-01", 1.5)]).toEqual(["2024-13-01", "2024-01-01"]);
  expect([isValidDateText("2023-02-29"), isInstant("2024-02-30T12:00:00.000Z")]).toEqual([false, false]);
  expect(() => eventWindowFromDate("2023-02-29", 7)).toThrow("invalid_event_date");
  const { von, bis } = eventWindowFromDate("2024-03-29", 7);
  expect(new Date(von).getHours()).toBe(0);
  expect(new Date(Date.parse(bis) + 1).toString()).toContain("Apr 05 2024 00:00:00");
});
