import type { BarRange } from "../../chart/price-chart/visible-bars";
import type { Candle } from "../../state/types";
import { type Period, periodStart } from "../maths/times";
import { computePriceStepProfile, fittingStep, type PriceStepProfile, profilePriceStep } from "./price-steps";
import { computeSessionProfiles } from "./session-profiles";

export type OverlayProfile = Pick<PriceStepProfile, "stufen" | "poc" | "vah" | "val" | "maxStufe"> & { stufe: number };

/** A profile that is drawn at the candles of its session. */
export type SessionProfile = OverlayProfile & Pick<PriceStepProfile, "von" | "bis">;

/** Only the newest sessions are drawn, up to this number. */
const MAX_SESSIONS = 60;
const BARS_WITHOUT_VIEW = 300;

/** Returns true if the first candle's day, week or month began earlier, so that a profile of it would be incomplete. */
const isCut = ([first]: readonly Candle[], period: Period): boolean =>
  first !== undefined && first.time > periodStart(first.time, period);

/**
 * Returns the candles for a single profile, or none if the day or week began before the first candle. `view` is the
 * visible part of the candles, or "unknown" before the chart has been drawn.
 */
export function selectProfileBars(
  candles: readonly Candle[],
  bereich: "sichtbar" | "tag" | "woche",
  view: BarRange | null | "unknown",
): readonly Candle[] {
  const last = candles.at(-1);
  if (!last) return [];
  if (bereich !== "sichtbar") {
    const start = periodStart(last.time, bereich);
    const before = candles.findLastIndex(({ time }) => time < start);
    return before < 0 && isCut(candles, bereich) ? [] : candles.slice(before + 1);
  }
  if (view === "unknown") return candles.slice(-BARS_WITHOUT_VIEW);
  return view ? candles.slice(view.from, view.to + 1) : [];
}

/** Returns one profile for all candles, or null if they have no volume. */
export function computeOverlayProfile(candles: readonly Candle[]): OverlayProfile | null {
  const last = candles.at(-1);
  if (!last || !hasVolume(candles)) return null;
  const stufe = fittingStep(profilePriceStep(last.close), candles);
  const profile = computePriceStepProfile(candles, stufe);
  return profile && drawable(profile, stufe);
}

/** Returns a profile for each day, week or month. Leaves out the first one if its earliest candles are missing. */
export function buildSessionProfiles(candles: readonly Candle[], mode: "tag" | "woche" | "monat"): SessionProfile[] {
  if (!hasVolume(candles)) return [];
  const { stufe, profile } = computeSessionProfiles(candles, mode);
  const whole = profile.slice(isCut(candles, mode) ? 1 : 0);
  return whole.slice(-MAX_SESSIONS).map((session) => ({
    ...drawable(session, stufe),
    von: session.von,
    bis: session.bis,
  }));
}

const hasVolume = (candles: readonly Candle[]) => candles.length > 1 && candles.some(({ volume = 0 }) => volume > 0);

const drawable = ({ stufen, poc, vah, val, maxStufe }: PriceStepProfile, stufe: number): OverlayProfile => ({
  stufen,
  stufe,
  poc,
  vah,
  val,
  maxStufe,
});
