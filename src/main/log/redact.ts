const MASK = "***redacted***";
const SECRET_WORDS = "bridgekey|bridge_key|pass|secret|token|apikey|api_key|authorization";
const SECRET_NAME = new RegExp(SECRET_WORDS, "i");

const MAX_DEPTH = 5;
const MAX_TEXT = 2000;
const MAX_ITEMS = 50;

/** Returns a copy of the value for the log, with secrets masked and long data shortened. */
export function redact(value: unknown, depth = 0): unknown {
  if (depth > MAX_DEPTH) return "…";
  if (typeof value === "string") {
    return value.length > MAX_TEXT ? `${value.slice(0, MAX_TEXT)}…(+${value.length - MAX_TEXT})` : value;
  }
  if (typeof value !== "object" || value === null) return value;
  if (Array.isArray(value)) return value.slice(0, MAX_ITEMS).map((entry) => redact(entry, depth + 1));
  return Object.fromEntries(
    Object.entries(value).map(([name, entry]) => [name, SECRET_NAME.test(name) ? MASK : redact(entry, depth + 1)]),
  );
}

// Quotes may be escaped (a record inside a string) or single (a printed Python dict). The end of a value may be
// missing, because the text was shortened. A record or list is masked up to the end of the text, because a pattern
// can't find its end. The name's secret word is in a lookahead: otherwise, a long text that contains many secret words,
// but no closing quote, would take seconds.
const SECRET_MEMBER = new RegExp(
  `(\\\\{0,7}["'])(?=[^"'\\\\]*(?:${SECRET_WORDS}))([^"'\\\\]*)\\1(\\s*:\\s*)(?:\\1(?:(?!\\1)(?:\\\\.|[^]))*(?:\\1|$)|[[{][^]*|[^\\s,}\\]]+)`,
  "gi",
);

/**
 * Masks the value in each `"name": value` of a text, for the names that `redact` masks. Before this call, never cut off
 * the start of the text: a secret value could lose its name, and would then not be masked.
 */
export function redactText(text: string): string {
  return text.replace(SECRET_MEMBER, (_all, quote: string, name: string, colon: string) => {
    return `${quote}${name}${quote}${colon}${quote}${MASK}${quote}`;
  });
}

/**
 * Returns the first characters of a text for the log, with secrets masked. Use this function for texts of any length,
 * because masking a text of several megabytes takes seconds, or throws.
 */
export const redactedStart = (text: string, length = MAX_TEXT): string => redactText(text.slice(0, length));
