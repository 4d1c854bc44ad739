import { plainDecimal, plainNumber } from "./decimal";

/** The meaning of a typed text. Always handle the three cases separately: never treat a "fault" like an empty field. */
export type Typed =
  | { is: "empty" }
  /** `text` is the number without thousands separators and with a decimal point, for example "1234.50". */
  | { is: "number"; value: number; text: string }
  | { is: "fault"; why: NumberFault };

/** Why a typed text was refused. `t(`typed.${art}`, fault)` returns the message for the user. */
export interface NumberFault {
  art: "unreadable" | "twoMeanings" | "thousands" | "markMissing" | "whole" | "decimals" | "tooSmall" | "tooLarge";
  typed: string;
  limit?: string;
}

export interface NumberRules {
  min?: number | undefined;
  max?: number | undefined;
  /** The maximum number of decimals. Default: any number of decimals. */
  decimals?: number | undefined;
  /** The market price, if the field is for a price. Used to find prices with a wrong or missing decimal mark. */
  near?: number | null | undefined;
}

/** Returns the text to store for a field. A refused text is returned as typed, so that the user can correct it. */
export const typedText = (typed: Typed): string => (typed.is === "fault" ? typed.why.typed : numberText(typed));

/** Returns the text of a valid number, otherwise an empty string. */
export const numberText = (typed: Typed): string => (typed.is === "number" ? typed.text : "");

export function readTyped(typed: string, { min, max, decimals, near }: NumberRules = {}): Typed {
  const fault = (art: NumberFault["art"], limit?: number): Typed => ({
    is: "fault",
    why: { art, typed: typed.trim(), ...(limit !== undefined && { limit: plainNumber(limit) }) },
  });
  const text = plainDecimal(typed);
  if (text === "") return { is: "empty" };
  if (text === null) return fault("unreadable");
  const value = Number(text);
  // In a field for at most two decimals, a user who types "500.000" may mean 500 thousand, not 500. So refuse the text.
  if (decimals !== undefined && decimals < 3 && /^\d{1,3}[.,]\d{3}$/.test(typed.trim())) return fault("twoMeanings");
  if (decimals !== undefined && (text.split(".")[1]?.length ?? 0) > decimals)
    return decimals === 0 ? fault("whole") : fault("decimals", decimals);
  const slip = near && markSlip(text, near);
  if (slip) return fault(slip);
  if (min !== undefined && value < min) return fault("tooSmall", min);
  if (max !== undefined && value > max) return fault("tooLarge", max);
  return { is: "number", value, text };
}

/**
 * Checks a typed price against the market price, and returns what is wrong with its decimal mark:
 * - "thousands": "112.208" while the market price is 113,341. The user meant the point as a thousands separator.
 * - "markMissing": "115340" while the market price is 1.15. The user forgot the decimal point.
 */
function markSlip(plain: string, market: number): "thousands" | "markMissing" | null {
  if (/^\d{1,3}\.\d{3}$/.test(plain)) return Number(plain) * 100 < market ? "thousands" : null;
  return /^\d{3,}$/.test(plain) && Number(plain) > market * 9 ? "markMissing" : null;
}
