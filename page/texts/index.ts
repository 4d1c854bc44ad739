import { createInstance } from "i18next";
import { initReactI18next, useTranslation } from "react-i18next";
import de from "./de.json";

/** In the order of the language list in the settings. */
export const SUPPORTED_LANGUAGES = ["de", "en", "fr", "it", "es"] as const;
export type Language = (typeof SUPPORTED_LANGUAGES)[number];

export const LANGUAGE_NAMES: Record<Language, string> = {
  de: "Deutsch",
  en: "English",
  fr: "Français",
  it: "Italiano",
  es: "Español",
};

/** Values for the placeholders; `defaultValue` is the text of a key that no dictionary holds. */
export type TextValues = { defaultValue?: string; [name: string]: string | number | null | undefined };

type KeysIn<Texts> = Texts extends readonly (infer Item)[]
  ? KeysIn<Record<number, Item>>
  : {
      [Name in keyof Texts & (string | number)]: Texts[Name] extends string
        ? `${Name}`
        : `${Name}.${KeysIn<Texts[Name]>}`;
    }[keyof Texts & (string | number)];
/** All keys of the dictionaries, for example "common.cancel". */
type TextKey = KeysIn<typeof de>;
/**
 * Makes a mistyped key a compile error. A key that is built from parts compiles if at least one text can match. A key of
 * type `string` always compiles.
 */
type Existing<Key extends string> = [Key] extends [TextKey]
  ? Key
  : [Extract<TextKey, Key>] extends [never]
    ? "No text has this key"
    : Key;

export type Lookup = <Key extends string>(key: Existing<Key>, valuesOrDefault?: TextValues | string) => string;

const FALLBACK = "de" satisfies Language;
const NAMESPACE = "translation";

/** Each takes time at the start, and only one of them is read. */
const OTHER_DICTIONARIES = {
  en: () => import("./en.json"),
  fr: () => import("./fr.json"),
  it: () => import("./it.json"),
  es: () => import("./es.json"),
};

const i18n = createInstance();
void i18n.use(initReactI18next).init({
  resources: { [FALLBACK]: { [NAMESPACE]: de } },
  defaultNS: NAMESPACE,
  lng: FALLBACK,
  fallbackLng: FALLBACK,
  initAsync: false,
  nsSeparator: false,
  interpolation: { escapeValue: false },
  returnedObjectHandler: (key, _value, options) => options.defaultValue ?? key,
});

/** Looks in the chosen language, then in German, then takes the call's default (also an empty one), then the key. */
export const t: Lookup = (key, valuesOrDefault) => {
  if (valuesOrDefault === undefined) return i18n.t(key);
  const values = typeof valuesOrDefault === "string" ? { defaultValue: valuesOrDefault } : valuesOrDefault;
  // Under `replace` a value is only a value: names such as `count` or `context` would otherwise choose another key.
  const options = { replace: values, nest: false };
  return i18n.t(key, values.defaultValue === undefined ? options : { ...options, defaultValue: values.defaultValue });
};

/** `t` for views: they render again, with a new function, when the language changes. */
export function useT(): Lookup {
  const { i18n: current } = useTranslation();
  return lookups[current.language as Language] ?? t;
}

const lookups = Object.fromEntries(
  SUPPORTED_LANGUAGES.map((language) => [language, ((key, values) => t(key, values)) satisfies Lookup]),
) as Record<Language, Lookup>;

let wanted: Language = FALLBACK;

/** Answers when every mounted view shows it, for German at once. A language without a dictionary shows German. */
export async function setLanguage(language: string): Promise<void> {
  const next = SUPPORTED_LANGUAGES.find((known) => known === language) ?? FALLBACK;
  wanted = next;
  if (next !== FALLBACK && !i18n.hasResourceBundle(next, NAMESPACE)) {
    const { default: texts } = await OTHER_DICTIONARIES[next]();
    i18n.addResourceBundle(next, NAMESPACE, texts);
    // Another one was chosen meanwhile.
    if (wanted !== next) return;
  }
  if (next !== i18n.language) void i18n.changeLanguage(next);
  // Screen readers and hyphenation go by the document's language.
  if (typeof document !== "undefined") document.documentElement.lang = next;
}

/** The language on the screen, always one of `SUPPORTED_LANGUAGES`. */
export const currentLanguage = (): Language => i18n.language as Language;

/** The language that the browser prefers, English when the terminal doesn't speak it. */
export function detectBrowserLanguage(reported: string | undefined = globalThis.navigator?.language): Language {
  const code = reported?.slice(0, 2).toLowerCase();
  return SUPPORTED_LANGUAGES.find((known) => known === code) ?? "en";
}

/** The labels of the native menu: "menu.<key>" -> text in the current language. For its own boxes the host gets its code. */
export function menuTexts(): Record<string, string> {
  const labels = Object.keys(de.menu).map((key) => [`menu.${key}`, t(`menu.${key}`)]);
  return { ...Object.fromEntries(labels), language: currentLanguage() };
}
