import type { Lookup } from "../../texts";
import { ARROWS, formationTypeName } from "./formation-texts";
import type { FormationTarget, Richtung } from "./formation-types";

/** A price that one or more patterns are expected to reach, shown as a line on the chart. */
export interface FormationTargetLine {
  id: string;
  preis: number;
  aktiv: boolean;
  richtung: Richtung;
  typen: string[];
  keys: string[];
}

/** The largest difference between two targets that count as equal, as a share of the larger price. */
const SAME_PRICE = 0.001;

/** Combines targets with the same direction and nearly the same price into one line, at the first target's price. */
export function mergeFormationTargets(symbol: string, targets: readonly FormationTarget[]): FormationTargetLine[] {
  const lines: Omit<FormationTargetLine, "id">[] = [];
  for (const { preis, aktiv, richtung, typ, formKey } of targets) {
    const same = lines.find(
      (line) => line.richtung === richtung && Math.abs(line.preis - preis) <= SAME_PRICE * Math.max(line.preis, preis),
    );
    const line = same ?? { preis, aktiv: false, richtung, typen: [], keys: [] };
    if (!same) lines.push(line);
    line.aktiv ||= aktiv;
    if (typ && !line.typen.includes(typ)) line.typen.push(typ);
    line.keys.push(formKey);
  }
  const ids = new Set<string>();
  return lines.map((line) => {
    const firstKey = [...line.keys].sort()[0] ?? "";
    const name = `formation-${encodeURIComponent(symbol)}-ziel-${line.richtung}-${encodeURIComponent(firstKey)}`;
    // One pattern can have several targets, so add the price to get a unique id.
    const id = ids.has(name) ? `${name}-${line.preis}` : name;
    ids.add(id);
    return { ...line, id };
  });
}

export function targetTitle({ aktiv, typen, richtung }: FormationTargetLine, t: Lookup): string {
  const names = typen.map((typ) => formationTypeName(typ, t)).join("+");
  const kind = t(aktiv ? "formationen.zielAktiv" : "formationen.zielMoeglich");
  return `${kind}${names && ` ${names}`} ${ARROWS[richtung]}`;
}
