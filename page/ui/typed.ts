import { plainDecimal, plainNumber } from "./decimal";

/** What a typed text means. No owner of a field may turn one into another: a fault is neither empty nor an old value. */
export type Typed =
  | { is: "empty" }
  /** With its plain text ("1234.50"). */
  | { is: "number"; value: number; text: string }
  | { is: "fault"; why: NumberFault };

/** `t(`typed.${art}`, fault)` says it. */
export interface NumberFault {
  art: "unreadable" | "twoMeanings" | "thousands" | "markMissing" | "whole" | "decimals" | "tooSmall" | "tooLarge";
  typed: string;
  limit?: string;
}

export interface NumberRules {
  min?: number | undefined;
  max?: number | undefined;
  /** The most that a number may have; without it, as many as one likes. */
  decimals?: number | undefined;
  /** Of a price: the market's. What lies many times away from it has its mark in the wrong place, or none. */
  near?: number | null | undefined;
}

/** As it is shown and read again: the plain text of a number, a fault as it was typed. */
export const typedText = (typed: Typed): string => (typed.is === "fault" ? typed.why.typed : numberText(typed));

/** The number's plain text, and none of what is no number. */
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
  // Nobody means 500 who writes "500.000" where a number has cents at the most.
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
 * What went wrong with the mark of a typed price, far away from the market as it then lies: "112.208" with one for the
 * thousands while the market stands at 113,341, or "115340" without the decimal one while it stands at 1.15.
 */
function markSlip(plain: string, market: number): "thousands" | "markMissing" | null {
  if (/^\d{1,3}\.\d{3}$/.test(plain)) return Number(plain) * 100 < market ? "thousands" : null;
  return /^\d{3,}$/.test(plain) && Number(plain) > market * 9 ? "markMissing" : null;
}
