/**
 * The beginnings of secret tokens, without the "_" that follows: four kinds of keys of a payment service, and two of
 * our own.
 */
const TOKEN_PREFIXES = ["sk", "pk", "whsec", "rk", "brantel", "kestrova"];

/**
 * The order matters: a pattern comes first if another one could match a part of the same secret. No pattern contains
 * nested repetitions, because they can be extremely slow.
 */
const SECRETS: readonly (readonly [pattern: RegExp, mark: string])[] = [
  [/[Bb]earer\s+[A-Za-z0-9._\-+/=]{12,}/g, "Bearer [REDACTED-TOKEN]"],
  [new RegExp(`\\b(?:${TOKEN_PREFIXES.join("|")})_[A-Za-z0-9_]{16,}`, "g"), "[REDACTED-TOKEN]"],
  [/\b[0-9a-fA-F]{32,}\b/g, "[REDACTED-HEX]"],
  [/\b[A-Za-z0-9+/]{40,}={0,2}(?!\w)/g, "[REDACTED-B64]"],
  [/(?<![\w.+-])[\w.+-]+@[\w-]+\.[\w.-]+/g, "[REDACTED-EMAIL]"],
  [/[0-9a-fA-F]{8}-[0-9a-fA-F]{4}-[0-9a-fA-F]{4}-[0-9a-fA-F]{4}-[0-9a-fA-F]{12}/g, "[REDACTED-UUID]"],
];

const URL_TAIL = /((?:https?|wss?):\/\/[^\s?#]*)(?:\?[^\s#]*)?(?:#\S*)?/g;
const PATH_TAIL = /((?:^|[\s(=:"'])\/[A-Za-z0-9._~\-/]*)(?:\?[^\s)#"']*)?(?:#[^\s)"']*)?/g;

/** Removes secrets, personal data and URL parameters from a text before it leaves the page. */
export function redactForReport<T extends string | null | undefined>(text: T): T {
  if (!text) return text;
  let clean: string = text;
  for (const [pattern, mark] of SECRETS) clean = clean.replace(pattern, mark);
  return clean.replace(URL_TAIL, "$1").replace(PATH_TAIL, "$1") as T;
}

/**
 * Returns the first `limit` characters without secrets. A secret that would be cut in half is removed completely,
 * because even half of it could be misused.
 */
export function redactedStart(text: string, limit: number): string {
  if (text.length <= limit) return redactForReport(text);
  let end = limit;
  let mark = "";
  for (const [pattern, replacement] of SECRETS) {
    for (const match of text.matchAll(pattern)) {
      if (match.index >= end) break;
      if (match.index + match[0].length > end) {
        end = match.index;
        mark = replacement;
      }
    }
  }
  return redactForReport(text.slice(0, end)) + mark;
}
