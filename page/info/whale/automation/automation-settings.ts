import { isRecord } from "../../../../src/page-api/is-record";
import { type NumberRules, plainNumber, readTyped } from "../../../ui";

/** The numbers that the user sets, in the order of the form, with the keys of their labels. */
export const FIELDS = [
  ["einsatzUsd", "walAuto.einsatz"],
  ["hebel", "walAuto.hebel"],
  ["maxTradesTag", "walAuto.maxTradesTag"],
  ["halteMinuten", "walAuto.halteMinuten"],
  ["schwelleUsd", "walAuto.schwelle"],
  ["minTrades", "walAuto.minTrades"],
] as const;

/** Above that, and for all other numbers, the server alone knows the limits. */
const MOST_LEVERAGE = 150;

export type FieldName = (typeof FIELDS)[number][0];

/** What the server is asked to keep. */
export type WantedSettings = Record<FieldName, number> & { automatikAn: boolean };

export type AutomationSettings = WantedSettings & {
  /** Whether the server trades by itself at all. */
  ausfuehrungBereit: boolean;
};

/** What was typed and not saved yet. */
export type Edits = Readonly<Partial<Record<FieldName, string>>>;

export function readAutomation(answer: unknown): AutomationSettings {
  const settings = isRecord(answer) ? answer : {};
  const isWhole =
    typeof settings.automatikAn === "boolean" && FIELDS.every(([name]) => Number.isFinite(settings[name]));
  if (!isWhole) throw new Error("no whale automation");
  return { ...(settings as AutomationSettings), ausfuehrungBereit: settings.ausfuehrungBereit === true };
}

export const textIn = (name: FieldName, settings: AutomationSettings, edits: Edits): string =>
  edits[name] ?? plainNumber(settings[name]);

export const rulesOf = (name: FieldName): NumberRules => ({
  decimals: 0,
  min: 1,
  ...(name === "hebel" && { max: MOST_LEVERAGE }),
});

/**
 * What was typed, and the press of the switch if there was one, laid over the settings; null while a number is none. That never
 * keeps the automation on: what can't be read stays as it was then.
 */
export function wantedBy(settings: AutomationSettings, edits: Edits, isOn: boolean | undefined): WantedSettings | null {
  const numbers = FIELDS.map(([name]) => {
    const text = edits[name];
    if (text === undefined) return [name, settings[name]] as const;
    const typed = readTyped(text, rulesOf(name));
    return [name, typed.is === "number" ? typed.value : isOn === false ? settings[name] : null] as const;
  });
  if (numbers.some(([, number]) => number === null)) return null;
  return { automatikAn: isOn ?? settings.automatikAn, ...(Object.fromEntries(numbers) as Record<FieldName, number>) };
}

export const areSame = (a: WantedSettings, b: WantedSettings): boolean =>
  a.automatikAn === b.automatikAn && FIELDS.every(([name]) => a[name] === b[name]);
