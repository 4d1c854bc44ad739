const DAY = 86_400_000;
const [MONDAY, THURSDAY, FRIDAY] = [1, 4, 5];

/** The exchange whose holidays a market has. "none" is for markets that close only when the whole world does. */
export type Exchange = "german" | "american" | "none";

/** The holidays on a fixed date, as "month-day". */
const DATES: Record<Exchange, readonly string[]> = {
  german: ["01-01", "05-01", "12-24", "12-25", "12-26", "12-31"],
  american: ["01-01", "06-19", "07-04", "12-25"],
  none: ["01-01", "12-25"],
};
/** The American holidays on a weekday: [weekday, month, first and last possible date]. */
const AMERICAN_WEEKDAYS = [
  [MONDAY, 1, 15, 21], // Martin Luther King Day
  [MONDAY, 2, 15, 21], // Presidents' Day
  [MONDAY, 5, 25, 31], // Memorial Day
  [MONDAY, 9, 1, 7], // Labor Day
  [THURSDAY, 11, 22, 28], // Thanksgiving
] as const;

/** Returns true if the exchange is closed on this day for a holiday. `day` is the number of days since the epoch. */
export function isHoliday(exchange: Exchange, day: number): boolean {
  const isFixed = (other: number) => DATES[exchange].includes(new Date(other * DAY).toISOString().slice(5, 10));
  if (isFixed(day) || exchange === "none") return isFixed(day);
  const date = new Date(day * DAY);
  const sinceEaster = day - easterOf(date.getUTCFullYear());
  if (sinceEaster === -2) return true;
  if (exchange === "german") return sinceEaster === 1;

  const [weekday, month, dayOfMonth] = [date.getUTCDay(), date.getUTCMonth() + 1, date.getUTCDate()];
  // If a holiday is on a Saturday, the exchange is closed on the Friday before, but never on 31 December.
  if (weekday === FRIDAY && dayOfMonth !== 31 && isFixed(day + 1)) return true;
  if (weekday === MONDAY && isFixed(day - 1)) return true;
  return AMERICAN_WEEKDAYS.some(
    ([on, inMonth, first, last]) => weekday === on && month === inMonth && dayOfMonth >= first && dayOfMonth <= last,
  );
}

/** Returns the day of Easter Sunday: the Sunday after the first full moon of spring. Correct from 1900 to 2199. */
function easterOf(year: number): number {
  const moonYear = year % 19;
  const sinceMarch21 = (19 * moonYear + 24) % 30;
  const isLate = sinceMarch21 === 29 || (sinceMarch21 === 28 && moonYear > 10);
  const fullMoon = Date.UTC(year, 2, 21) / DAY + sinceMarch21 - (isLate ? 1 : 0);
  return fullMoon + 7 - new Date(fullMoon * DAY).getUTCDay();
}
