import { type BeginnerBlock, validateBeginnerBlock } from "./beginner";
import {
  type Check,
  type Checked,
  filledText,
  isBoolean,
  isFiniteNumber,
  isInstant,
  isMaybeInstant,
  isMaybeText,
  isText,
  listOf,
  nullOr,
  oneOf,
  optional,
  recordOf,
  wholeFrom,
} from "./checks";
import { type EventClassification, validateEventClassification } from "./classification";
import { type CheckedWindow, checkWindow, isCountry, isImpact, isVerification, SOURCE_STATUS } from "./event-window";

const isName: Check<string> = (value): value is string => isText(value) && value !== "";

const hasCalendarFields = recordOf({
  schicht: oneOf("kalender"),
  eventId: isName,
  zeitUtc: isMaybeInstant,
  zeitGenau: isBoolean,
  titel: filledText(),
  land: isCountry,
  maerkte: listOf(isText),
  wirkung: isImpact,
  erwartet: isMaybeText,
  vorher: isMaybeText,
  ist: isMaybeText,
  quelleUrl: isMaybeText,
  erwartetZahl: nullOr(isFiniteNumber),
  istZahl: nullOr(isFiniteNumber),
  istZustand: oneOf("vorhanden", "noch_nicht_verfuegbar", "kuenftig"),
  quelle: isName,
  quelleLizenz: isMaybeText,
  receivedAtUtc: isInstant,
  verifizierung: isVerification,
  version: wholeFrom(1),
});
type CalendarFields = Checked<typeof hasCalendarFields>;

export interface CalendarEvent extends CalendarFields {
  /** The explanation for beginners. Null if the server sent an invalid one. */
  anfaenger?: BeginnerBlock | null;
  einordnung?: EventClassification | null;
}

const isCalendarSource = recordOf({
  ...SOURCE_STATUS,
  schicht: oneOf("kalender"),
  quelle: isName,
  wirkungBelegt: optional(isBoolean),
  coverageVonUtc: isMaybeInstant,
  coverageBisUtc: isMaybeInstant,
});
export type CalendarSource = Checked<typeof isCalendarSource>;
export type CalendarWindow = CheckedWindow<CalendarEvent, CalendarSource>;

const isValidCalendarEvent: Check<CalendarFields> = (value): value is CalendarFields =>
  hasCalendarFields(value) &&
  (value.zeitUtc !== null || !value.zeitGenau) &&
  Boolean(value.ist) === (value.istZustand === "vorhanden");

/** Returns null if the answer is invalid or covers another period than the requested one. */
export function validateCalendarWindow(answer: unknown, von: string, bis: string): CalendarWindow | null {
  if (!isInstant(von) || !isInstant(bis) || von > bis) return null;
  const window = checkWindow(answer, von, bis, {
    schicht: "kalender",
    isEvent: isValidCalendarEvent,
    isSource: isCalendarSource,
    timeOf: (event) => event.zeitUtc,
  });
  return window && { ...window, ereignisse: window.ereignisse.map(withCheckedBlocks) };
}

/** Checks the explanation and the classification separately, so that an event stays even if one of them is invalid. */
function withCheckedBlocks(event: CalendarFields): CalendarEvent {
  const { anfaenger, einordnung } = event as { anfaenger?: unknown; einordnung?: unknown };
  return {
    ...event,
    ...(anfaenger === undefined ? {} : { anfaenger: validateBeginnerBlock(anfaenger, event) }),
    ...(einordnung === undefined ? {} : { einordnung: validateEventClassification(einordnung, event) }),
  };
}
