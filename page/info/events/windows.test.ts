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

test("a valid calendar is returned in full, with its explanations and classifications", () => {
  const window = calendar([calendarEvent()]);
  expect(window).toMatchObject({ incomplete: false, quellen: [{ schicht: "kalender" }] });
  expect(first(window)).toEqual(calendarEvent());
  expect(calendar([])).toMatchObject({ ereignisse: [], incomplete: false });
  expect(calendar([], { zustand: "unsicher" })).toMatchObject({ incomplete: true });
});

test.each<[string, Loose, Loose?]>([
  ["a time without milliseconds", { zeitUtc: "2026-09-16T12:00:00Z" }],
  ["a time outside the window", { zeitUtc: "2026-09-17T12:00:00.000Z" }],
  ["no time although the time is marked as exact", { zeitUtc: null }],
  ["an empty figure that is marked as present", { ist: "" }],
  ["an unknown impact", { wirkung: "riesig" }],
  ["an event of a source that isn't listed", { quelle: "Ticker" }],
  ["an invalid country code", { land: "USA" }],
  ["another period than the requested one", {}, { bis: "2026-09-17T23:59:59.999Z" }],
  ["a wrong number of events", {}, { anzahl: 2 }],
  ["a source without one of its fields", {}, { quellen: [{ ...CALENDAR, letzterFehler: undefined }] }],
  ["events although it is marked as empty", {}, { zustand: "leer_belegt" }],
])("a calendar is rejected as a whole if it has %s", (_fault, odd, more) => {
  expect(calendar([calendarEvent({ odd })], more)).toBeNull();
});

test("a calendar is rejected if it has the same event twice or too many events", () => {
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
  ["only some of the fields about the figure's origin", { tatsache: { ...model.tatsache, istErfasstUtc: undefined } }],
  ["an official figure without an official source", { tatsache: { ...model.tatsache, istQuelle: "md_kalender" } }],
  ["another version of the rules", { regelVersion: "v3" }],
  ["scenarios without a basis", { szenarioBasis: null }],
  ["the same market twice", { szenarien: [model.szenarien[0], model.szenarien[0]] }],
  [
    "a strength although the effect is neutral",
    { urteil: { ...model.urteil, maerkte: [{ ...markets[0], wirkung: "neutral" }] } },
  ],
  ["a clear effect although the context is incomplete", { grund: "kontext_unvollstaendig" }],
])("an invalid classification is removed, but its event stays: %s", (_fault, change) => {
  expect(first(calendar([{ ...sound, einordnung: { ...model, ...change } }]))).toMatchObject({
    titel: "CPI m/m",
    einordnung: null,
  });
});

test("an explanation of earlier figures is removed, but the rest of its block stays", () => {
  const changed = calendarEvent({ odd: { ist: "0.7%" } });
  expect(first(calendar([changed]))?.anfaenger).toMatchObject({ erklaerung: null, artHinweis: expect.any(String) });
  const broken = calendarEvent({ odd: { anfaenger: { zahlen: {} } } });
  expect(first(calendar([broken]))?.anfaenger).toBeNull();
});

test("news are sorted by publication time, or by time of receipt if the publication time isn't known", () => {
  const window = news([newsItem("b"), newsItem("a"), newsItem("c", null)]);
  expect(window?.ereignisse.map(({ eventId }) => eventId)).toEqual(["c", "a", "b"]);
  expect(news([newsItem("a")], { quellen: [TICKER, TICKER] })).toBeNull();
  expect(news([], { zustand: "keine_quelle" })).toBeNull();
  expect(news([], { zustand: "keine_quelle", quellen: [] })).toMatchObject({ incomplete: true });
  expect(news([], { quellen: [] })).toBeNull();
  expect(validateNewsWindow(windowOf("news", [], { bis: FROM }), FROM, FROM)).toBeNull();
});

test("a headline's codes of HTML are replaced, but its tags stay text", () => {
  const titel = "Fed&#39;s S&amp;P &lt;b&gt; <img src=x> R&D; &";
  expect(news([{ ...newsItem("a"), titel }])?.ereignisse[0]?.titel).toBe("Fed's S&P <b> <img src=x> R&D; &");
});

test("dates are checked, and can be moved across the end of a month and a change of the clocks", () => {
  expect(addDays("2024-02-28", 1)).toBe("2024-02-29");
  expect(addDays("2024-01-01", -1)).toBe("2023-12-31");
  expect([addDays("2024-13-01", 1), addDays("2024-01-01", 1.5)]).toEqual(["2024-13-01", "2024-01-01"]);
  expect([isValidDateText("2023-02-29"), isInstant("2024-02-30T12:00:00.000Z")]).toEqual([false, false]);
  expect(() => eventWindowFromDate("2023-02-29", 7)).toThrow("invalid_event_date");
  const { von, bis } = eventWindowFromDate("2024-03-29", 7);
  expect(new Date(von).getHours()).toBe(0);
  expect(new Date(Date.parse(bis) + 1).toString()).toContain("Apr 05 2024 00:00:00");
});
