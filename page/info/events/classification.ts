import {
  both,
  type Check,
  type Checked,
  isFiniteNumber,
  isInstant,
  isMaybeInstant,
  isText,
  isUnique,
  listOf,
  nullOr,
  oneOf,
  optional,
  recordOf,
  textUpTo,
} from "./checks";

const isLongText = textUpTo(8000);
const isMaybeLongText = nullOr(isLongText);
const isWeight = oneOf("hoch", "mittel", "niedrig", "unbekannt");

const isMarketName: Check<string> = (value): value is string => isText(value) && /^[A-Z0-9]{3,20}$/.test(value);
const isMarket = recordOf({ markt: isMarketName, empfindlichkeit: oneOf(1, 2, 3) });

const hasDirection = recordOf({
  wirkung: oneOf("aufwaertsdruck", "abwaertsdruck", "neutral", "unklar"),
  modellstaerke: oneOf(null, "stark", "mittel", "schwach"),
});
export type Direction = Checked<typeof hasDirection>;

/** Only upward or downward pressure can have a strength. Any other effect with a strength is invalid. */
const isDirection: Check<Direction> = (value): value is Direction =>
  hasDirection(value) && (value.modellstaerke === null || /druck$/.test(value.wirkung));

const isFact = recordOf({
  erwartet: isMaybeLongText,
  vorher: isMaybeLongText,
  ist: isMaybeLongText,
  istQuelle: isMaybeLongText,
  istStandUtc: oneOf(null),
  datensatzStandUtc: isInstant,
  istStatus: optional(oneOf(null, "vorlaeufig", "amtlich")),
  istErfasstUtc: optional(isMaybeInstant),
  istQuelleAnzeige: optional(isMaybeLongText),
});

const isVerdict = recordOf({
  ueberraschung: oneOf("hoeher", "niedriger", "wie_erwartet"),
  ueberraschungStufe: oneOf(0, 1, 2, 3),
  abweichung: nullOr(isFiniteNumber),
  einheit: isMaybeLongText,
  modellgewicht: isWeight,
  maerkte: listOf(both(both(isMarket, isDirection), recordOf({ grund: isMaybeLongText })), 64),
});

const isClassification = recordOf({
  version: oneOf(2),
  regelVersion: oneOf("v2.2-2026-09-10"),
  terminArt: isLongText,
  hinweis: isLongText,
  grund: isMaybeLongText,
  tatsache: isFact,
  gleichzeitig: listOf(isLongText, 5000),
  szenarioBasis: nullOr(recordOf({ ueberraschungStufe: oneOf(3), modellgewicht: isWeight })),
  szenarien: nullOr(listOf(both(isMarket, recordOf({ hoeher: isDirection, niedriger: isDirection })), 64)),
  urteil: nullOr(isVerdict),
});

/** The server's classification of an event: how its figures may affect the markets. */
export type EventClassification = Checked<typeof isClassification>;

/** The figures of an event. A classification or an explanation is valid only for the figures that it was made for. */
export interface EventFigures {
  erwartet: string | null;
  vorher: string | null;
  ist: string | null;
  istZustand: "vorhanden" | "noch_nicht_verfuegbar" | "kuenftig";
}

export const CONTEXT_MISSING = "kontext_unvollstaendig";

/** Returns null if the classification is invalid, or was made for earlier figures of the event. */
export function validateEventClassification(value: unknown, event: EventFigures): EventClassification | null {
  if (!isClassification(value)) return null;
  const { tatsache, urteil, szenarien, szenarioBasis, grund } = value;
  if (tatsache.erwartet !== event.erwartet || tatsache.vorher !== event.vorher || tatsache.ist !== event.ist)
    return null;
  if (!isProvenanceSound(tatsache, Boolean(event.ist))) return null;
  if (szenarien && !(szenarioBasis && hasUniqueMarkets(szenarien))) return null;
  if (urteil) {
    if (event.istZustand !== "vorhanden" || !event.ist || !hasUniqueMarkets(urteil.maerkte)) return null;
    if (grund === CONTEXT_MISSING && urteil.maerkte.some(({ wirkung }) => wirkung !== "unklar")) return null;
  }
  return value;
}

/**
 * Returns true if the fields about the origin of a released figure are valid. The server must send either all of
 * `istStatus`, `istErfasstUtc` and `istQuelleAnzeige`, or none of them. Before the figure is released, all three must
 * be null. An official figure must also name its source.
 */
function isProvenanceSound(fact: Checked<typeof isFact>, hasActual: boolean): boolean {
  const { istStatus, istErfasstUtc, istQuelleAnzeige, istQuelle } = fact;
  const fields = [istStatus, istErfasstUtc, istQuelleAnzeige];
  if (fields.every((field) => field === undefined)) return true;
  if (fields.includes(undefined)) return false;
  if (!hasActual) return fields.every((field) => field === null);
  return istStatus !== "amtlich" || (Boolean(istQuelle) && istQuelle !== "md_kalender" && Boolean(istQuelleAnzeige));
}

const hasUniqueMarkets = (markets: readonly { markt: string }[]) => isUnique(markets.map(({ markt }) => markt));
