import { isRecord, recordsOf } from "../../../src/page-api/is-record";
import { positiveOrNull } from "../../state/numbers";
import { validateBrokenChannels } from "./broken-channels";
import {
  type BrokenChannel,
  FORMATION_TIMEFRAMES,
  type FormationEntry,
  type FormationLine,
  type FormationModel,
  type FormationTarget,
  priceOn,
  type Reife,
  readBoundary,
  readPoint,
} from "./formation-types";

type Raw = Record<string, unknown>;

/** Reads the server's answer. An invalid pattern is skipped, and the others are still shown. */
export function buildFormationModel(symbol: string, answer: unknown): FormationModel {
  const entries: FormationEntry[] = [];
  const lines: FormationLine[] = [];
  const targets: FormationTarget[] = [];
  const broken: BrokenChannel[] = [];
  const breakLabels = new Map<string, FormationLine>();
  const raw = answerEntries(answer);
  for (const tf of FORMATION_TIMEFRAMES) {
    const daten = raw.find((entry) => entry.tf === tf)?.daten;
    if (!isRecord(daten)) continue;
    const found = collectTimeframeFormations(symbol, tf, daten);
    entries.push(...found.entries);
    lines.push(...found.lines);
    targets.push(...found.targets);
    for (const channel of validateBrokenChannels(tf, daten)) {
      broken.push(channel);
      lines.push(...brokenChannelLines(symbol, channel, breakLabels));
    }
  }
  return { symbol, entries, lines, targets, broken };
}

export const answerEntries = (answer: unknown): Raw[] => (isRecord(answer) ? recordsOf(answer.eintraege) : []);

function collectTimeframeFormations(symbol: string, tf: string, { formationen, invalidierte }: Raw) {
  const entries: FormationEntry[] = [];
  const lines: FormationLine[] = [];
  const targets: FormationTarget[] = [];
  if (!Array.isArray(formationen)) return { entries, lines, targets };
  const keys = new Set<string>();
  const takeKey = (name: string, index: number) => {
    const key = keys.has(`${tf}:${name}`) ? `${tf}:${name}:${index}` : `${tf}:${name}`;
    keys.add(key);
    return key;
  };

  formationen.forEach((formation: unknown, index) => {
    if (!isRecord(formation)) return;
    const typ = textOf(formation.typ);
    const id = textOf(formation.id);
    const formKey = takeKey((id.length <= 80 && id) || typ || `unbekannt:${index}`, index);
    entries.push({ key: formKey, tf, typ, ...maturityOf(formation) });
    const own = readTargets(formation.ziele).map((target) => ({ ...target, formKey, timeframe: tf, typ }));
    targets.push(...own);
    const line = { formKey, timeframe: tf, invalidiert: false };
    const goesOn = formation.reife !== "invalidiert" ? own.map(({ preis }) => preis) : null;
    lines.push(...formationLines(`${lineId("formation", symbol, tf)}-${index}`, formation, line, goesOn));
  });

  (Array.isArray(invalidierte) ? invalidierte : []).forEach((formation: unknown, index) => {
    if (!isRecord(formation)) return;
    const typ = textOf(formation.typ);
    const formKey = takeKey(`inv:${typ || index}`, index);
    entries.push({ key: formKey, tf, typ, reife: "invalidiert" });
    const line = { formKey, timeframe: tf, invalidiert: true };
    lines.push(...formationLines(`${lineId("formation", symbol, tf)}-inv-${index}`, formation, line, null));
  });
  return { entries, lines, targets };
}

const textOf = (value: unknown): string => (typeof value === "string" ? value : "");

const lineId = (kind: string, symbol: string, tf: string) => `${kind}-${encodeURIComponent(symbol)}-${tf}`;

function maturityOf({ reife, ausbruchPending, fehlausbruch }: Raw): Pick<FormationEntry, "reife" | "vermerk"> {
  if (reife === "bestaetigt") return { reife };
  const known: Reife = reife === "entstehend" ? reife : "moeglich";
  if (isRecord(ausbruchPending)) return { reife: known, vermerk: "unbestaetigt" };
  return isRecord(fehlausbruch) ? { reife: known, vermerk: "fehlausbruch" } : { reife: known };
}

function readTargets(ziele: unknown): Pick<FormationTarget, "preis" | "aktiv" | "richtung">[] {
  return recordsOf(ziele).flatMap(({ preis, aktiv, richtung }) => {
    const price = positiveOrNull(preis);
    return price === null
      ? []
      : [
          {
            preis: price,
            aktiv: aktiv === true,
            richtung: richtung === "tief" ? ("tief" as const) : ("hoch" as const),
          },
        ];
  });
}

/**
 * Returns the lines of a pattern: a zigzag, the letters at its turning points, and the two boundaries. The boundaries
 * are extended to the right, until they reach one of the prices in `targets` or meet each other. If `targets` is null,
 * because the pattern is no longer valid, the boundaries aren't extended.
 */
function formationLines(
  id: string,
  { extra, obere, untere }: Raw,
  line: Pick<FormationLine, "formKey" | "timeframe" | "invalidiert">,
  targets: readonly number[] | null,
): FormationLine[] {
  const lines: FormationLine[] = [];
  const skeleton = isRecord(extra) && Array.isArray(extra.skelett) ? extra.skelett : [];
  const points = skeleton.map(readPoint);
  points.forEach((point, index) => {
    const next = points[index + 1];
    if (point && next && next.time > point.time)
      lines.push({ ...line, id: `${id}-skelett-${index}`, punkte: [point, next], stil: "solid" });
    const label = isRecord(skeleton[index]) ? textOf(skeleton[index].label) : "";
    if (point && (label.length === 1 || label.length === 2))
      lines.push({ ...line, id: `${id}-label-${index}`, punkte: [point], label });
  });
  const [upper, lower] = [readBoundary(obere), readBoundary(untere)];
  for (const [name, own, opposite] of [
    ["obere", upper, lower],
    ["untere", lower, upper],
  ] as const)
    if (own)
      lines.push({
        ...line,
        id: `${id}-${name}`,
        punkte: own,
        ...(targets ? { projection: { targets, ...(opposite ? { opposite } : {}) } } : {}),
      });
  return lines;
}

/**
 * Returns the lines of a broken channel, and a text at the break. If another timeframe has reported the same break,
 * `labels` already contains the text, so only the timeframe is added to it.
 */
function brokenChannelLines(
  symbol: string,
  channel: BrokenChannel,
  labels: Map<string, FormationLine>,
): FormationLine[] {
  const { id, tf, obere, untere, bruch } = channel;
  const lineStart = `${lineId("broken", symbol, tf)}-${encodeURIComponent(id)}`;
  const line = { formKey: `${tf}:broken:${id}`, timeframe: tf, invalidiert: true, broken: bruch };
  const lines: FormationLine[] = [
    { ...line, id: `${lineStart}-obere`, punkte: obere },
    { ...line, id: `${lineStart}-untere`, punkte: untere },
  ];
  const price = priceOn(bruch.richtung === "hoch" ? obere : untere, bruch.time);
  if (!(price > 0 && Number.isFinite(price))) return lines;
  const same = `${bruch.time} ${price} ${bruch.richtung}`;
  const known = labels.get(same);
  if (known) known.labelTfs?.push(tf);
  else {
    const punkte = [{ time: bruch.time, price }];
    const label = { ...line, id: `${lineStart}-label`, punkte, label: "broken", labelTfs: [tf] };
    labels.set(same, label);
    lines.push(label);
  }
  return lines;
}
