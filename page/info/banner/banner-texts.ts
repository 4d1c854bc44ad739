import type { Lookup } from "../../texts";
import type { BannerEvent } from "./banner-events";
import type { Countdown } from "./use-banner";

export const nameOf = ({ country, title }: BannerEvent): string => `${country} ${title}`.trim();

/** Returns the headline in two parts, because the event's name is cut off first when space is short. */
export function headlineOf(
  t: Lookup,
  { focus, status, secondsToEvent }: Pick<Countdown, "focus" | "status" | "secondsToEvent">,
): { title: string; rest: string } {
  const title = nameOf(focus);
  if (status === "active") {
    const surprise = surpriseOf(focus);
    const comparison = surprise ? ` (${t(surprise)})` : "";
    if (focus.actualStr) return { title: `${title}:`, rest: focus.actualStr + comparison };
    return {
      title: `${title} —`,
      rest: `${t(focus.released ? "news.justReleased" : "calendar.actualMissing")}${comparison}`,
    };
  }
  const minutes = Math.max(1, Math.floor(secondsToEvent / 60));
  return {
    title: `${title} —`,
    rest: t(status === "imminent" ? "news.imminentIn" : "news.minutesLeft", { minutes }),
  };
}

function surpriseOf({ actual, forecast }: BannerEvent): string | null {
  if (actual === null || forecast === null) return null;
  if (actual === forecast) return "news.sleAsExpected";
  return actual > forecast ? "news.sleHigherThanExpected" : "news.sleLowerThanExpected";
}

export function impactOf(t: Lookup, { impact, impactConfirmed }: BannerEvent): string {
  if (impact === "unknown") return t("calendar.impactUnknown");
  const label = t({ high: "news.impactHigh", medium: "news.impactMedium", low: "news.impactLow" }[impact]);
  return impactConfirmed ? label : `${label} · ${t("calendar.editorialImpact")}`;
}
