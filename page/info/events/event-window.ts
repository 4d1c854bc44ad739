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

/** What calendar and news have in common: the server answers both as a window of time with its events and sources. */
export type Layer = "kalender" | "news";

const MAX_EVENTS = 5000;

export const IMPACTS = ["hoch", "mittel", "niedrig", "unbekannt"] as const;
export type Impact = (typeof IMPACTS)[number];
export const isImpact = oneOf(...IMPACTS);

export const isVerification = oneOf("quelle_offiziell", "lizenzierte_agentur", "unbestaetigt");

const COUNTRY = /^[A-Z]{2}$/;
export const isCountry: Check<string | null> = nullOr((value): value is string => isText(value) && COUNTRY.test(value));

/** What both kinds of sources tell of their retrieval. */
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
  /** Those of the window's own layer. */
  quellen: S[];
  /** Events may be missing. */
  incomplete: boolean;
}

interface Rules<E, S> {
  schicht: Layer;
  isEvent: Check<E>;
  isSource: Check<S>;
  /** Null for an event without a time. */
  timeOf(event: E): string | null;
}

/**
 * The window that was asked for, or null: one broken event voids them all, since nobody could tell what else is wrong.
 */
export function checkWindow<E extends { eventId: string; quelle: string }, S extends { quelle: string }>(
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
  return { ...rest, ereignisse, quellen, incomplete };
}

/** The server can't vouch for the window: its sources are missing, or they failed. */
export const lacksSources = ({ zustand }: Pick<Checked<typeof isWindow>, "zustand">): boolean =>
  zustand !== "vorhanden" && zustand !== "leer_belegt";

/** Whether the source itself says how strong an event is; otherwise editors have judged it. */
export function confirmedImpacts(sources: readonly { quelle: string; wirkungBelegt?: boolean | undefined }[]) {
  const confirming = new Set(sources.filter((source) => source.wirkungBelegt).map((source) => source.quelle));
  return (event: { quelle: string }): boolean => confirming.has(event.quelle);
}
