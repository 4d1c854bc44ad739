import type { ProfilChoice } from "./ProfilToolbar";

/** Returns how many profiles to show, and how many days of candles to load so that the oldest profile is complete. */
export function wantedProfiles({ mode, days }: Pick<ProfilChoice, "mode" | "days">): { count: number; days: number } {
  if (mode !== "woche") return { count: mode === "composite" ? 1 : days, days };
  const weeks = Math.ceil(days / 7) + 1;
  return { count: weeks, days: 7 * weeks };
}
