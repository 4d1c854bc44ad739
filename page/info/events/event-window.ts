import {
  type Check,
  type Checked,
  isBoolean,
  isInstant,
  isMaybeInstant,
  isMaybeText,
  isText,
  isUnique,
  listOf,
  nullOr,
  oneOf,
  recordOf,
} from "./checks";

/** The two kinds of events. The server returns both in the same format: a period with its events and sources. */
export type Layer = "kalender" | "news";

const MAX_EVENTS = 5000;

export const IMPACTS = ["hoch", "mittel", "niedrig", "unbekannt"] as const;
export type Impact = (typeof IMPACTS)[number];
export const isImpact = oneOf(...IMPACTS);

export const isVerification = oneOf("quelle_offiziell", "lizenzierte_agentur", "unbestaetigt");

const COUNTRY = /^[A-Z]{2}$/;
export const isCountry: Check<string | null> = nullOr((value): value is string => isText(value) && COUNTRY.test(value));

/** The fields that calendar sources and news sources have in common. */
export const SOURCE_STATUS = {
  aktiv: oneOf(true),
  displayErlaubt: oneOf(true),
  letzterErfolgUtc: isMaybeInstant,
  gesperrtBisUtc: isMaybeInstant,
  letzterFehler: isMaybeText,
  quarantaeneGrund: isMaybeText,
};
type SourceStatus = Checked<ReturnType<typeof recordOf<typeof SOURCE_STATUS>>>;

export const isPaused = ({ gesperrtBisUtc }: Pick<SourceStatus, "gesperrtBisUtc">, now: number): boolean =>
  gesperrtBisUtc !== null && Date.parse(gesperrtBisUtc) > now;

export const hasProblem = (source: SourceStatus, now: number): boolean =>
  Boolean(source.letzterFehler || source.quarantaeneGrund) || isPaused(source, now);

const isWindow = recordOf({
  von: isInstant,
  bis: isInstant,
  schicht: oneOf("kalender", "news"),
  zustand: oneOf("vorhanden", "leer_belegt", "keine_quelle", "unsicher", "unvollstaendig"),
  vollstaendigkeitBeansprucht: isBoolean,
  abdeckungBis: isMaybeInstant,
  anzahl: (value): value is number => Number.isInteger(value),
  ereignisse: listOf((_event): _event is unknown => true, MAX_EVENTS),
  quellen: listOf(recordOf({ schicht: oneOf("kalender", "news") })),
});

export interface CheckedWindow<E, S> extends Omit<Checked<typeof isWindow>, "anzahl" | "ereignisse" | "quellen"> {
  ereignisse: E[];
  /** Only the sources of the requested kind of events. */
  quellen: S[];
  /** True if events may be missing. */
  incomplete: boolean;
}

interface Rules<E, S> {
  schicht: Layer;
  isEvent: Check<E>;
  isSource: Check<S>;
  /** Returns null for an event without a time. */
  timeOf(event: E): string | null;
}

/**
 * Returns the checked window, or null if the answer is invalid. A single invalid event makes the whole answer invalid,
 * because then the other events can't be trusted either.
 */
export function checkWindow<E extends { eventId: string; quelle: string; titel: string }, S extends { quelle: string }>(
  answer: unknown,
  von: string,
  bis: string,
  { schicht, isEvent, isSource, timeOf }: Rules<E, S>,
): CheckedWindow<E, S> | null {
  if (!isWindow(answer) || answer.von !== von || answer.bis !== bis || answer.schicht !== schicht) return null;
  const { anzahl, ereignisse, ...rest } = answer;
  const { zustand, vollstaendigkeitBeansprucht: isWhole } = rest;
  const quellen: unknown[] = answer.quellen.filter((source) => source.schicht === schicht);
  if (anzahl !== ereignisse.length) return null;
  if (!ereignisse.every(isEvent) || !quellen.every(isSource)) return null;

  const names = new Set(quellen.map((source) => source.quelle));
  const isInside = (time: string | null) => time === null || (time >= von && time <= bis);
  if (!isUnique(ereignisse.map((event) => event.eventId))) return null;
  if (!ereignisse.every((event) => names.has(event.quelle) && isInside(timeOf(event)))) return null;

  const isEmpty = ereignisse.length === 0;
  if (zustand === "vorhanden" && isEmpty) return null;
  if (zustand === "leer_belegt" && !(isWhole && isEmpty)) return null;
  const incomplete = ereignisse.length === MAX_EVENTS || !isWhole || lacksSources(rest);
  return { ...rest, ereignisse: ereignisse.map(withPlainTitle), quellen, incomplete };
}

/**
 * News agencies write some characters of a headline as codes of HTML, such as "&amp;" and "&#39;". Replaces the codes by
 * their characters. Tags stay as they are, so the title is still a plain text.
 */
function withPlainTitle<E extends { titel: string }>(event: E): E {
  // The parser returns nothing for the code of a line break.
  const charOf = (code: string) => new DOMParser().parseFromString(code, "text/html").body.textContent || " ";
  return { ...event, titel: event.titel.replace(/&#?\w+;/g, charOf) };
}

/** Returns true if the server's sources for the requested time span are missing, have failed or are incomplete. */
export const lacksSources = ({ zustand }: Pick<Checked<typeof isWindow>, "zustand">): boolean =>
  zustand !== "vorhanden" && zustand !== "leer_belegt";

/**
 * Returns a function that tells whether the source of an event states the impact itself. Other impacts are estimated.
 */
export function confirmedImpacts(sources: readonly { quelle: string; wirkungBelegt?: boolean | undefined }[]) {
  const confirming = new Set(sources.filter((source) => source.wirkungBelegt).map((source) => source.quelle));
  return (event: { quelle: string }): boolean => confirming.has(event.quelle);
}
