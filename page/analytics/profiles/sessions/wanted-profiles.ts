import type { ProfilChoice } from "./ProfilToolbar";

/** How many profiles are shown, and from how many days: a part of the oldest must not pass for the whole. */
export function wantedProfiles({ mode, days }: Pick<ProfilChoice, "mode" | "days">): { count: number; days: number } {
  if (mode !== "woche") return { count: mode === "composite" ? 1 : days, days };
  const weeks = Math.ceil(days / 7) + 1;
  return { count: weeks, days: 7 * weeks };
}
