import { aheadOfNames, utcOfBarTime } from "../../chart/bar-time";
import type { BarsAhead } from "../../state/accounts/account-clock";
import type { Lookup } from "../../texts";
import type { BrokenChannel, FormationEntry, FormationLine, Reife, Richtung } from "./formation-types";

export const ARROWS: Readonly<Record<Richtung, string>> = { hoch: "↑", tief: "↓" };

/** A type that the dictionaries don't know is shown as its code. */
export const formationTypeName = (typ: string, t: Lookup): string => t(`formationen.typKurz.${typ}`, typ);

const MATURITY: Readonly<Record<Reife, string>> = {
  bestaetigt: "formationen.reifeBestaetigt",
  entstehend: "formationen.reifeEntstehend",
  moeglich: "formationen.reifeMoeglich",
  invalidiert: "formationen.reifeInvalidiert",
};

const NOTES = { unbestaetigt: "formationen.vermerkUnbestaetigt", fehlausbruch: "formationen.vermerkFehlausbruch" };

/** Such as "Dreieck (möglich, Fehlausbruch)". */
export function formationName({ typ, reife, vermerk }: FormationEntry, t: Lookup): string {
  const note = vermerk ? `, ${t(NOTES[vermerk])}` : "";
  return `${formationTypeName(typ, t)} (${t(MATURITY[reife])}${note})`;
}

/**
 * Patterns in an account's bars have its times: `barsAhead` is by how many seconds they run ahead of UTC. While nobody
 * knows it, no time is told.
 */
function utcMinute(seconds: number, timeframe: string, barsAhead: BarsAhead | null): string {
  if (barsAhead === null) return "";
  const utc = utcOfBarTime(seconds, aheadOfNames(barsAhead, timeframe));
  return ` ${new Date(utc * 1000).toISOString().slice(0, 16).replace("T", " ")} UTC`;
}

export const brokenChannelName = ({ tf, typ, bruch }: BrokenChannel, barsAhead: BarsAhead | null, t: Lookup): string =>
  `${tf}: ${formationTypeName(typ, t)} ${ARROWS[bruch.richtung]}${utcMinute(bruch.time, tf, barsAhead)}`;

/** The letter of a swing point, or what is known of a break; undefined for a line. */
export function lineText(
  { label, timeframe, broken, labelTfs }: FormationLine,
  barsAhead: BarsAhead | null,
  t: Lookup,
): string | undefined {
  if (!broken || !labelTfs) return label;
  const where = labelTfs.length > 1 ? `${labelTfs.length} TF` : labelTfs[0];
  return `${where} ${ARROWS[broken.richtung]} ${t("formationen.brokenLabel")}${utcMinute(broken.time, timeframe, barsAhead)}`;
}
