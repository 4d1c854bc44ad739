import { isRecord } from "../../../../src/page-api/is-record";
import { hasLoneSurrogate } from "./canonical-json";

/** A trade that the whale service proposes. The user can only confirm it unchanged. */
export interface WhaleIntent {
  intent_id: string;
  /** The id of the connection through which the whale service makes the trade once the user has confirmed it. */
  verbindung_id: string;
  symbol: "BTCUSDT" | "ETHUSDT";
  /** The amount in hundredths of a USDT. */
  betrag_cents: number;
  /** The distances of the stop (`sl_bp`) and the target (`tp_bp`) from the entry price, in hundredths of a percent. */
  sl_bp: number;
  tp_bp: number;
  /** "live" uses real money, "paper" only simulates the trade. */
  modus: "live" | "paper";
}

type Rule = (value: unknown) => boolean;

/** Returns a check for the length of a string, counted in Unicode code points, as the whale service counts it. */
export const isText =
  (least = 1, most = 128) =>
  (value: unknown): value is string => {
    if (typeof value !== "string" || hasLoneSurrogate(value)) return false;
    const length = [...value].length;
    return length >= least && length <= most;
  };
export const isIdText = isText();

const isWithin =
  (least: number, most: number): Rule =>
  (value) =>
    Number.isInteger(value) && (value as number) >= least && (value as number) <= most;
const isOneOf =
  (...values: unknown[]): Rule =>
  (value) =>
    values.includes(value);

export const INTENT_RULES: Readonly<Record<keyof WhaleIntent, Rule>> = {
  intent_id: isIdText,
  verbindung_id: isIdText,
  symbol: isOneOf("BTCUSDT", "ETHUSDT"),
  betrag_cents: isWithin(1, 100_000),
  sl_bp: isWithin(50, 500),
  tp_bp: isWithin(100, 2000),
  modus: isOneOf("live", "paper"),
};

export function validateWhaleIntent(value: unknown): WhaleIntent {
  if (!isRecord(value)) throw new Error("Ungueltiger Intent");
  if (!hasExactly(value, INTENT_RULES)) throw new Error("Ungueltige Intent-Feldmenge");
  const isValid = Object.entries(INTENT_RULES).every(([name, rule]) => rule(value[name]));
  if (!isValid) throw new Error("Ungueltige Intent-Werte");
  return value as unknown as WhaleIntent;
}

/** Returns true if the record has exactly the known fields. An unknown field could change what is traded. */
export function hasExactly(value: Record<string, unknown>, rules: Readonly<Record<string, Rule>>): boolean {
  const names = Object.keys(rules);
  return Object.keys(value).length === names.length && names.every((name) => Object.hasOwn(value, name));
}
