import { isRecord } from "../../../../src/page-api/is-record";
import { numberOf } from "../../../feeds/numbers";
import { type NumberRules, plainNumber, readTyped } from "../../../ui";

/** The numbers that the user can set, in the order of the form. Each has the text key of its label. */
export const FIELDS = [
  ["einsatzUsd", "walAuto.einsatz"],
  ["hebel", "walAuto.hebel"],
  ["maxTradesTag", "walAuto.maxTradesTag"],
  ["halteMinuten", "walAuto.halteMinuten"],
  ["schwelleUsd", "walAuto.schwelle"],
  ["minTrades", "walAuto.minTrades"],
] as const;

/** The form accepts no higher leverage. All other upper limits are checked by the server only. */
const MOST_LEVERAGE = 150;

export type FieldName = (typeof FIELDS)[number][0];

/** The settings that are sent to the server. */
export type WantedSettings = Record<FieldName, number> & { automatikAn: boolean };

export type AutomationSettings = WantedSettings & {
  /** True if the server is able to trade automatically. */
  ausfuehrungBereit: boolean;
};

/** What the user has typed into each field but not saved yet. */
export type Edits = Readonly<Partial<Record<FieldName, string>>>;

/** Also accepts numbers as strings. Otherwise, the automatic trading couldn't be switched off. */
export function readAutomation(answer: unknown): AutomationSettings {
  const { automatikAn, ausfuehrungBereit, ...sent } = isRecord(answer) ? answer : {};
  const numbers = FIELDS.map(([name]) => [name, numberOf(sent[name])] as const);
  if (typeof automatikAn !== "boolean" || !numbers.every(([, number]) => Number.isFinite(number)))
    throw new Error("no whale automation");
  const fields = Object.fromEntries(numbers) as Record<FieldName, number>;
  return { ...fields, automatikAn, ausfuehrungBereit: ausfuehrungBereit === true };
}

export const textIn = (name: FieldName, settings: AutomationSettings, edits: Edits): string =>
  edits[name] ?? plainNumber(settings[name]);

export const rulesOf = (name: FieldName): NumberRules => ({
  decimals: 0,
  min: 1,
  ...(name === "hebel" && { max: MOST_LEVERAGE }),
});

/**
 * Returns the settings with the user's changes, or null if a changed number is invalid. When the user switches the
 * automation off, invalid numbers are ignored, because switching off must always work.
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
