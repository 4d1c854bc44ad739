/*
 * Builds the calendar or the news of a time window from fixed tables and seeded noise.
 * `eventWindow` walks the UTC days that the window touches, collects the records of each day from
 * `termsOf` or `newsOf`, cuts them to the exact bounds and adds a status and a source. Both
 * generators set the shared noise by row and day before they draw, so a record does not depend on
 * which days were asked for before. The time `now` decides which figures and news are already out.
 */
import { hashText, Noise } from "../market/noise";

/** Which prices an event moves, by where it happens. */
const MARKETS: Record<string, string[]> = {
  US: ["EURUSD", "XAUUSD", "NAS100", "US30", "BTCUSD"],
  DE: ["EURUSD", "EURGBP", "DAX40"],
  EU: ["EURUSD", "EURGBP", "DAX40"],
  GB: ["GBPUSD", "EURGBP", "UK100"],
  JP: ["USDJPY", "JP225"],
  AU: ["AUDUSD", "AUDNZD"],
};

/** title | country | impact | UTC | days of the week on which it may come | usual figure, its spread and unit */
const CALENDAR = `
Nonfarm Payrolls              | US | hoch    | 13:30 | 5  | 165 60 K
Unemployment Rate             | US | hoch    | 13:30 | 5  | 4.1 0.15 %
CPI m/m                       | US | hoch    | 13:30 | 23 | 0.3 0.12 %
Retail Sales m/m              | US | mittel  | 13:30 | 34 | 0.4 0.4 %
Initial Jobless Claims        | US | mittel  | 13:30 | 4  | 221 9 K
ISM Services PMI              | US | hoch    | 15:00 | 13 | 52.6 1.3
FOMC Member Speech            | US | mittel  | 17:00 | 124|
Crude Oil Inventories         | US | niedrig | 15:30 | 3  | -1.2 2.8 M
German ZEW Economic Sentiment | DE | mittel  | 10:00 | 2  | 12.5 7
Flash Manufacturing PMI       | DE | mittel  | 08:30 | 15 | 46.2 1.4
ECB President Speech          | EU | hoch    | 09:00 | 24 |
GDP m/m                       | GB | mittel  | 07:00 | 45 | 0.1 0.2 %
CPI y/y                       | GB | hoch    | 07:00 | 3  | 2.9 0.25 %
Core CPI y/y                  | JP | mittel  | 23:30 | 4  | 2.7 0.2 %
Employment Change             | AU | mittel  | 00:30 | 4  | 24 22 K`
  .trim()
  .split("\n")
  .map((line) => {
    // The position of a row matters as well as its cells: its index goes into the noise and into
    // the event's id, so a row inserted higher up changes the events of the rows below it.
    const [title = "", country = "", impact = "", time = "", days = "", figure = ""] = line
      .split("|")
      .map((cell) => cell.trim());
    // "165 60 K" gives usual 165, spread 60 and unit K, while "12.5 7" has no unit. A speech has
    // no figures, so its `figure` stays falsy and `draw` returns nulls for it.
    const [usual, spread, unit = ""] = figure.split(" ");
    return {
      title,
      country,
      impact,
      time,
      days,
      figure: figure && { usual: Number(usual), spread: Number(spread), unit },
    };
  });

/**
 * News without a country have null there. The markets are named per headline, not looked up in
 * `MARKETS`.
 */
const HEADLINES: [title: string, country: string | null, markets: string[], impact: "hoch" | "mittel" | "niedrig"][] = [
  ["Gold steadies as traders await US inflation data", "US", ["XAUUSD"], "mittel"],
  ["Bitcoin holds its range while spot volumes thin out", null, ["BTCUSD"], "niedrig"],
  ["Euro edges higher after German sentiment improves", "DE", ["EURUSD"], "mittel"],
  ["Oil slips on a surprise build in inventories", "US", ["USOIL", "UKOIL"], "mittel"],
  ["Tech shares lead Wall Street into the close", "US", ["NAS100", "SPX500"], "niedrig"],
  ["Yen weakens as rate expectations are pared back", "JP", ["USDJPY"], "mittel"],
  ["Central bank keeps the door open for another cut", "EU", ["EURUSD", "DAX40"], "hoch"],
  ["Funding rates cool after a wave of liquidations", null, ["BTCUSD", "ETHUSD"], "niedrig"],
];

/**
 * Milliseconds of a UTC day. Dividing a timestamp by it and rounding down gives the day number
 * since 1970-01-01, the unit in which both generators work.
 */
const DAY = 86_400_000;
/**
 * The same text stands in `quelle` of the events and of the source entry, so that the two can be
 * matched.
 */
const CALENDAR_SOURCE = "Terminkalender";
const NEWS_SOURCE = "Marktticker";
/**
 * The seed is constant, so a restart does not change the events.
 */
const noise = new Noise(hashText("events", 1));

/** The economic calendar or the news of a window, the same whenever it is asked for. */
export function eventWindow(layer: "kalender" | "news", from: string, to: string, now: number) {
  // A date that cannot be parsed becomes NaN. The loop below then never runs and the answer is an
  // empty window.
  const [start, end] = [Date.parse(from), Date.parse(to)];
  const events: Record<string, unknown>[] = [];
  // The last day is included, because a window may end in the middle of it. What lies outside the
  // bounds is filtered out afterwards.
  for (let day = Math.floor(start / DAY); day <= Math.floor(end / DAY); day++)
    events.push(...(layer === "kalender" ? termsOf(day, now) : newsOf(day)));
  const inside = events.filter(({ zeitUtc }) => {
    const time = Date.parse(String(zeitUtc));
    // Both bounds belong to the window. Future calendar events stay in, but news later than `now`
    // must go, because `newsOf` creates the headlines of a whole day at once.
    return time >= start && time <= end && (layer === "kalender" || time <= now);
  });
  return {
    von: from,
    bis: to,
    schicht: layer,
    zustand: inside.length > 0 ? "vorhanden" : "leer_belegt",
    vollstaendigkeitBeansprucht: true,
    abdeckungBis: to,
    anzahl: inside.length,
    ereignisse: inside,
    quellen: [source(layer, now)],
  };
}

function source(layer: "kalender" | "news", now: number) {
  // Rounds down to the full minute: at 12:34:56 the last success is 12:34:00, so requests within a
  // minute see the same time.
  const fetched = new Date(now - (now % 60_000)).toISOString();
  const common = {
    schicht: layer,
    aktiv: true,
    displayErlaubt: true,
    wirkungBelegt: layer === "kalender",
    letzterErfolgUtc: fetched,
    gesperrtBisUtc: null,
    letzterFehler: null,
    quarantaeneGrund: null,
  };
  return layer === "kalender"
    ? { ...common, quelle: CALENDAR_SOURCE, coverageVonUtc: null, coverageBisUtc: null }
    : { ...common, quelle: NEWS_SOURCE, letzterVersuchUtc: fetched, minAbstandSek: 60 };
}

function termsOf(day: number, now: number): Record<string, unknown>[] {
  // Day 0 was a Thursday, so adding 4 makes Sunday 0 and Monday 1. Day 1 gives (1 + 4) % 7 = 5, a
  // Friday.
  const weekday = String((day + 4) % 7);
  const date = new Date(day * DAY).toISOString().slice(0, 10);
  return CALENDAR.flatMap(({ title, country, impact, time, days, figure }, index) => {
    // This must come before the draws below, which continue from this position.
    noise.at(index, day);
    // `days` is a set of digits: "23" means Tuesday or Wednesday. A draw below 0.35 also drops the
    // event on a possible day, so that it does not come every week.
    if (!days.includes(weekday) || noise.uniform() < 0.35) return [];
    const zeitUtc = `${date}T${time}:00.000Z`;
    const released = Date.parse(zeitUtc) <= now;
    // Moves `around` by a random part of the spread and rounds. With 165, spread 60 and a normal
    // draw of 0.5 the result is 195, shown as "195K". Each call uses up noise, so the order of the
    // three calls below is part of the result.
    const draw = (around: number) => {
      if (!figure) return { number: null, text: null };
      const digits = figure.unit === "K" ? 0 : 1;
      const number = Number((around + figure.spread * noise.normal()).toFixed(digits));
      return { number, text: number.toFixed(digits) + figure.unit };
    };
    const usual = figure ? figure.usual : 0;
    const before = draw(usual);
    // The forecast is drawn around the middle of the usual and the previous figure: 165 and 195
    // give 180.
    const expected = draw((usual + (before.number ?? 0)) / 2);
    // Drawn last, so that the previous and the expected figure stay the same when the event is
    // released.
    const actual = released ? draw(expected.number ?? 0) : { number: null, text: null };
    return {
      schicht: "kalender",
      eventId: `termin-${day}-${index}`,
      zeitUtc,
      zeitGenau: true,
      titel: title,
      land: country,
      maerkte: MARKETS[country],
      wirkung: impact,
      erwartet: expected.text,
      vorher: before.text,
      ist: actual.text,
      quelleUrl: null,
      erwartetZahl: expected.number,
      istZahl: actual.number,
      istZustand: !released ? "kuenftig" : actual.text ? "vorhanden" : "noch_nicht_verfuegbar",
      quelle: CALENDAR_SOURCE,
      quelleLizenz: null,
      receivedAtUtc: new Date((day - 7) * DAY).toISOString(),
      verifizierung: "lizenzierte_agentur",
      version: 1,
    };
  });
}

function newsOf(day: number): Record<string, unknown>[] {
  return HEADLINES.map(([title, country, markets, impact], index) => {
    // The offset 100 keeps the noise of the headlines apart from that of the calendar rows, which
    // count from 0. The draw picks a minute of the day: 0.5 gives minute 720, which is 12:00 UTC.
    const time = day * DAY + Math.floor(noise.at(100 + index, day).uniform() * 1440) * 60_000;
    const published = new Date(time).toISOString();
    return {
      schicht: "news",
      eventId: `news-${day}-${index}`,
      zeitUtc: published,
      zeitGenau: true,
      titel: title,
      land: country,
      maerkte: markets,
      wirkung: impact,
      sourcePublishedAtUtc: published,
      receivedAtUtc: new Date(time + 20_000).toISOString(),
      quelle: NEWS_SOURCE,
      quelleUrl: null,
      quelleLizenz: null,
      verifizierung: "lizenzierte_agentur",
      version: 1,
    };
  });
}
