import type { Candle } from "../../state/types";
import { periodStart } from "../maths/times";
import { computePriceStepProfile, fittingStep, type PriceStepProfile, profilePriceStep } from "./price-steps";

/** How candles are grouped into sessions. "fenster": by certain hours of each day. "composite": all in one session. */
export type SessionMode = "tag" | "woche" | "monat" | "fenster" | "composite";

export interface SessionProfileResult extends PriceStepProfile {
  schluessel: string;
}

export interface SessionOptions {
  stufe?: number;
  /** The hours of a session in UTC, for the mode "fenster". A session can go past midnight. */
  vonH?: number;
  bisH?: number;
  vaAnteil?: number;
}

/** Returns one profile for each session, the oldest first. All profiles have the same price step. */
export function computeSessionProfiles(
  candles: readonly Candle[],
  mode: SessionMode,
  { stufe, vonH, bisH, vaAnteil }: SessionOptions = {},
): { stufe: number; profile: SessionProfileResult[] } {
  const last = candles.at(-1);
  if (!last) return { stufe: 1, profile: [] };
  const step = fittingStep(stufe ?? profilePriceStep(last.close), candles);
  const sessions = new Map<string, Candle[]>();
  for (const candle of candles) {
    const key = sessionKeyForBar(candle, mode, vonH, bisH);
    if (key === null) continue;
    const session = sessions.get(key);
    if (session) session.push(candle);
    else sessions.set(key, [candle]);
  }
  const profile = [...sessions].flatMap(([schluessel, session]) => {
    const computed = computePriceStepProfile(session, step, vaAnteil);
    return computed ? [{ ...computed, schluessel }] : [];
  });
  return { stufe: step, profile: profile.sort((a, b) => a.von - b.von) };
}

const DAY = 86_400;

/**
 * Returns the key of a candle's session. In the mode "fenster", a session lasts from `vonH` to `bisH` o'clock (UTC),
 * and the key is null for a candle outside of these hours.
 */
export function sessionKeyForBar(
  { time }: Pick<Candle, "time">,
  mode: SessionMode,
  vonH = 0,
  bisH = 24,
): string | null {
  if (mode === "composite") return mode;
  if (mode === "woche") return `W${periodStart(time, mode)}`;
  if (mode === "monat") return `M${periodStart(time, mode)}`;
  const day = periodStart(time, "tag");
  if (mode === "tag") return `T${day}`;
  const hour = (time - day) / 3600;
  if (bisH > vonH) return hour >= vonH && hour < bisH ? `S${day}` : null;
  if (hour >= vonH) return `S${day}`;
  return hour < bisH ? `S${day - DAY}` : null;
}
