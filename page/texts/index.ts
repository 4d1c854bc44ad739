import { createInstance } from "i18next";
import { initReactI18next, useTranslation } from "react-i18next";
import de from "./de.json";

/** All languages of the terminal. The settings list them in this order. */
export const SUPPORTED_LANGUAGES = ["de", "en", "fr", "it", "es"] as const;
export type Language = (typeof SUPPORTED_LANGUAGES)[number];

export const LANGUAGE_NAMES: Record<Language, string> = {
  de: "Deutsch",
  en: "English",
  fr: "Français",
  it: "Italiano",
  es: "Español",
};

/** The values for the placeholders of a text. `defaultValue` is the text to use if no dictionary has the key. */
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
 * Makes a mistyped key a compile error. A key that is built from parts compiles if it can match at least one text. Keys
 * of type `string` always compile.
 */
type Existing<Key extends string> = [Key] extends [TextKey]
  ? Key
  : [Extract<TextKey, Key>] extends [never]
    ? "de.json has no text with this key"
    : Key;

export type Lookup = <Key extends string>(key: Existing<Key>, valuesOrDefault?: TextValues | string) => string;

const FALLBACK = "de" satisfies Language;
const NAMESPACE = "translation";

/** These dictionaries are loaded only when they are needed, because each of them would slow down the start. */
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

/**
 * Returns the text for a key in the current language. If there is none, returns the German text, else the given
 * default, which may be empty, else the key.
 */
export const t: Lookup = (key, valuesOrDefault) => {
  if (valuesOrDefault === undefined) return i18n.t(key);
  const values = typeof valuesOrDefault === "string" ? { defaultValue: valuesOrDefault } : valuesOrDefault;
  // Pass the values as `replace`. As normal options, values named `count` or `context` would select another key.
  const options = { replace: values, nest: false };
  return i18n.t(key, values.defaultValue === undefined ? options : { ...options, defaultValue: values.defaultValue });
};

/**
 * Returns `t` for a component. When the language changes, the component renders again and gets a new function, so that
 * memoized texts change, too.
 */
export function useT(): Lookup {
  const { i18n: current } = useTranslation();
  return lookups[current.language as Language] ?? t;
}

const lookups = Object.fromEntries(
  SUPPORTED_LANGUAGES.map((language) => [language, ((key, values) => t(key, values)) satisfies Lookup]),
) as Record<Language, Lookup>;

let wanted: Language = FALLBACK;

/**
 * Changes the language, after loading its dictionary. German needs no loading, and is also used for languages without a
 * dictionary.
 */
export async function setLanguage(language: string): Promise<void> {
  const next = SUPPORTED_LANGUAGES.find((known) => known === language) ?? FALLBACK;
  wanted = next;
  if (next !== FALLBACK && !i18n.hasResourceBundle(next, NAMESPACE)) {
    const { default: texts } = await OTHER_DICTIONARIES[next]();
    i18n.addResourceBundle(next, NAMESPACE, texts);
    // Stop if the user has chosen another language while this one was loading.
    if (wanted !== next) return;
  }
  if (next !== i18n.language) void i18n.changeLanguage(next);
  // Set the document's language, because screen readers and hyphenation depend on it.
  if (typeof document !== "undefined") document.documentElement.lang = next;
}

/** Returns the language on the screen. While another language is loading, this is still the old one. */
export const currentLanguage = (): Language => i18n.language as Language;

/** Returns the browser's preferred language, or English if the terminal doesn't support that language. */
export function detectBrowserLanguage(reported: string | undefined = globalThis.navigator?.language): Language {
  const code = reported?.slice(0, 2).toLowerCase();
  return SUPPORTED_LANGUAGES.find((known) => known === code) ?? "en";
}

/**
 * Returns the labels of the native menu by their text keys, such as "menu.file". The result also has the entry
 * `language`, the code of the current language, because the main process needs it for its own dialogs.
 */
export function menuTexts(): Record<string, string> {
  const labels = Object.keys(de.menu).map((key) => [`menu.${key}`, t(`menu.${key}`)]);
  return { ...Object.fromEntries(labels), language: currentLanguage() };
}
