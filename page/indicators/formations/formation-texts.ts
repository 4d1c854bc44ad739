import { aheadOfNames, utcOfBarTime } from "../../chart/bar-time";
import type { BarsAhead } from "../../state/accounts/account-clock";
import type { Lookup } from "../../texts";
import type { BrokenChannel, FormationEntry, FormationLine, Reife, Richtung } from "./formation-types";

export const ARROWS: Readonly<Record<Richtung, string>> = { hoch: "↑", tief: "↓" };

/** Returns the name of a pattern's type, or its code if the dictionaries don't contain the type. */
export const formationTypeName = (typ: string, t: Lookup): string => t(`formationen.typKurz.${typ}`, typ);

const MATURITY: Readonly<Record<Reife, string>> = {
  bestaetigt: "formationen.reifeBestaetigt",
  entstehend: "formationen.reifeEntstehend",
  moeglich: "formationen.reifeMoeglich",
  invalidiert: "formationen.reifeInvalidiert",
};

const NOTES = { unbestaetigt: "formationen.vermerkUnbestaetigt", fehlausbruch: "formationen.vermerkFehlausbruch" };

/** Returns a pattern's name and state, such as "Dreieck (möglich, Fehlausbruch)". */
export function formationName({ typ, reife, vermerk }: FormationEntry, t: Lookup): string {
  const note = vermerk ? `, ${t(NOTES[vermerk])}` : "";
  return `${formationTypeName(typ, t)} (${t(MATURITY[reife])}${note})`;
}

/**
 * Formats a time in UTC, or returns an empty string while `barsAhead` is unknown. The times of a pattern are by the
 * clock of the account's bars, and `barsAhead` is how far this clock is ahead of UTC.
 */
function utcMinute(seconds: number, timeframe: string, barsAhead: BarsAhead | null): string {
  if (barsAhead === null) return "";
  const utc = utcOfBarTime(seconds, aheadOfNames(barsAhead, timeframe));
  return ` ${new Date(utc * 1000).toISOString().slice(0, 16).replace("T", " ")} UTC`;
}

export const brokenChannelName = ({ tf, typ, bruch }: BrokenChannel, barsAhead: BarsAhead | null, t: Lookup): string =>
  `${tf}: ${formationTypeName(typ, t)} ${ARROWS[bruch.richtung]}${utcMinute(bruch.time, tf, barsAhead)}`;

/**
 * Returns the text that belongs to a line: the label of a turning point (one or two letters), or the description of a
 * break. Returns undefined for a line without text.
 */
export function lineText(
  { label, timeframe, broken, labelTfs }: FormationLine,
  barsAhead: BarsAhead | null,
  t: Lookup,
): string | undefined {
  if (!broken || !labelTfs) return label;
  const where = labelTfs.length > 1 ? `${labelTfs.length} TF` : labelTfs[0];
  return `${where} ${ARROWS[broken.richtung]} ${t("formationen.brokenLabel")}${utcMinute(broken.time, timeframe, barsAhead)}`;
}
