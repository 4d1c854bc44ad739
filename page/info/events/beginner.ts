import { type Check, type Checked, filledText, isMaybeText, isText, listOf, nullOr, oneOf, recordOf } from "./checks";
import type { EventFigures } from "./classification";

const isSentence = filledText(2000);
const isNameList = listOf(filledText(80), 50);

const WRITTEN_AT = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/;
const isWrittenAt: Check<string> = (value): value is string =>
  isText(value) && WRITTEN_AT.test(value) && !Number.isNaN(Date.parse(value));

const isExplanation = recordOf({
  version: oneOf(3),
  titelEinfach: isSentence,
  wasPassiert: isSentence,
  wer: isSentence,
  warumWichtig: isSentence,
  tendenz: recordOf({ hoeher: isSentence, niedriger: isSentence }),
  einordnung: nullOr(isSentence),
  begriffe: listOf(recordOf({ begriff: filledText(120), erklaerung: isSentence }), 4),
  istBasis: isMaybeText,
  erwartetBasis: isMaybeText,
  vorherBasis: isMaybeText,
  erzeugtUtc: isWrittenAt,
  modell: nullOr(isSentence),
});
/** An explanation of an event in plain words, written by an AI. */
export type BeginnerExplanation = Checked<typeof isExplanation>;

const isBlock = recordOf({
  zahlen: recordOf({ erwartet: isSentence, vorher: isSentence, ist: isSentence }),
  kontosymbole: isNameList,
  quellenMaerkte: isNameList,
  kontosymboleHinweis: isSentence,
  quelleHinweis: isSentence,
  artHinweis: isSentence,
});
export type BeginnerBlock = Checked<typeof isBlock> & { erklaerung: BeginnerExplanation | null };

/** Returns null for an invalid block. If only the explanation is invalid, returns the block without an explanation. */
export function validateBeginnerBlock(value: unknown, event: EventFigures): BeginnerBlock | null {
  if (!isBlock(value)) return null;
  const { erklaerung } = value as { erklaerung?: unknown };
  return { ...value, erklaerung: validateBeginnerExplanation(erklaerung, event) };
}

/** Returns null if the explanation is invalid, or was written for earlier figures of the event. */
function validateBeginnerExplanation(value: unknown, event: EventFigures): BeginnerExplanation | null {
  if (!isExplanation(value) || (value.einordnung !== null && !event.ist)) return null;
  const isOfTheseFigures =
    value.istBasis === event.ist && value.erwartetBasis === event.erwartet && value.vorherBasis === event.vorher;
  return isOfTheseFigures ? value : null;
}
