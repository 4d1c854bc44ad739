import {
  type Check,
  type Checked,
  filledText,
  isBoolean,
  isInstant,
  isMaybeInstant,
  isMaybeText,
  isText,
  isUnique,
  listOf,
  oneOf,
  recordOf,
  wholeFrom,
} from "./checks";
import { type CheckedWindow, checkWindow, isCountry, isImpact, isVerification, SOURCE_STATUS } from "./event-window";
import { DAY_MS, MAX_DAYS } from "./local-dates";

const hasNewsFields = recordOf({
  schicht: oneOf("news"),
  eventId: filledText(),
  titel: filledText(),
  quelle: filledText(),
  quelleUrl: isMaybeText,
  quelleLizenz: isMaybeText,
  land: isCountry,
  maerkte: listOf(isText),
  wirkung: isImpact,
  sourcePublishedAtUtc: isMaybeInstant,
  receivedAtUtc: isInstant,
  zeitUtc: isMaybeInstant,
  zeitGenau: isBoolean,
  verifizierung: isVerification,
  version: wholeFrom(1),
});
export type NewsEvent = Checked<typeof hasNewsFields>;

const isNewsSource = recordOf({
  ...SOURCE_STATUS,
  schicht: oneOf("news"),
  quelle: filledText(),
  wirkungBelegt: isBoolean,
  letzterVersuchUtc: isMaybeInstant,
  minAbstandSek: wholeFrom(1),
});
export type NewsSource = Checked<typeof isNewsSource>;
export type NewsWindow = CheckedWindow<NewsEvent, NewsSource>;

const isValidNewsEvent: Check<NewsEvent> = (value): value is NewsEvent =>
  hasNewsFields(value) && (value.zeitUtc !== null || !value.zeitGenau);

const newsEventTime = (item: NewsEvent): string => item.sourcePublishedAtUtc ?? item.receivedAtUtc;

/**
 * Returns the news, newest first. Returns null if the answer is invalid or covers another period than the requested
 * one.
 */
export function validateNewsWindow(answer: unknown, von: string, bis: string): NewsWindow | null {
  if (!isInstant(von) || !isInstant(bis)) return null;
  const length = Date.parse(bis) - Date.parse(von);
  if (length <= 0 || length > MAX_DAYS * DAY_MS) return null;
  const window = checkWindow(answer, von, bis, {
    schicht: "news",
    isEvent: isValidNewsEvent,
    isSource: isNewsSource,
    timeOf: newsEventTime,
  });
  if (!window || !isUnique(window.quellen.map((source) => source.quelle))) return null;
  const { zustand, quellen, ereignisse } = window;
  if (zustand === "keine_quelle" && (quellen.length > 0 || ereignisse.length > 0)) return null;
  if (zustand === "leer_belegt" && quellen.length === 0) return null;
  return { ...window, ereignisse: [...ereignisse].sort(byNewest) };
}

function byNewest(a: NewsEvent, b: NewsEvent): number {
  const [timeA, timeB] = [newsEventTime(a), newsEventTime(b)];
  if (timeA !== timeB) return timeA < timeB ? 1 : -1;
  return a.eventId < b.eventId ? -1 : 1;
}
