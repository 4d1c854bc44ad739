/*
 * Derives the planned events of a UTC day from a table and seeded noise. The actual figure is
 * filled in without regard to the time, so callers must not send these events as they are:
 * `recordOf` holds the figure back until it is out.
 */
import { hashText, Noise } from "../../market/noise";
import type { PlannedEvent } from "./planned-event";

/** title | country | impact | time in UTC | possible weekdays (1 is Monday) | usual figure, its variation and unit */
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
    const [title = "", country = "", impact = "", time = "", days = "", figure = ""] = line
      .split("|")
      .map((cell) => cell.trim());
    // "221 9 K" becomes usual 221, spread 9 and unit K. Rows for speeches have no figures and keep
    // a falsy `figure`.
    const [usual, spread, unit = ""] = figure.split(" ");
    return {
      title,
      country,
      impact: impact as PlannedEvent["impact"],
      time,
      days,
      figure: figure && { usual: Number(usual), spread: Number(spread), unit },
    };
  });

const DAY = 86_400_000;
const noise = new Noise(hashText("events", 1));

/** Returns the events of a day. The result is the same for each call. */
export function eventsOf(day: number): PlannedEvent[] {
  // Day 0 was a Thursday, hence the 4. Sunday is 0.
  const weekday = String((day + 4) % 7);
  const date = new Date(day * DAY).toISOString().slice(0, 10);
  return CALENDAR.flatMap(({ title, country, impact, time, days, figure }, index) => {
    // Sets the noise for this row and day. The draws below depend on it and on their order.
    noise.at(index, day);
    // Drops the event on other weekdays, and also on a possible day when the draw is below 0.35.
    if (!days.includes(weekday) || noise.uniform() < 0.35) return [];
    const event = { id: `termin-${day}-${index}`, title, country, impact, at: Date.parse(`${date}T${time}:00Z`) };
    // The three figures stay undefined here, which `recordOf` turns into null.
    if (!figure) return event;
    // Thousands are whole numbers; other figures get one decimal.
    const digits = figure.unit === "K" ? 0 : 1;
    const draw = (around: number) => Number((around + figure.spread * noise.normal()).toFixed(digits));
    const previous = draw(figure.usual);
    // Centred between usual and previous: 221 and 231 give 226 as the middle of the draw.
    const expected = draw((figure.usual + previous) / 2);
    const text = (value: number) => value.toFixed(digits) + figure.unit;
    // The actual figure scatters around the forecast, so surprises go both ways.
    return { ...event, previous: text(previous), expected: text(expected), actual: text(draw(expected)) };
  });
}
