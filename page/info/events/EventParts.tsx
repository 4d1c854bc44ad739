import type { ReactNode } from "react";
import { useT } from "../../texts";
import { dateLocale } from "../../texts/times";
import styles from "./EventParts.module.css";
import { formatEventTime } from "./event-time";
import type { Impact } from "./event-window";

/**
 * What others write is set apart as `bdi`: signs in it that turn the direction of writing must not turn the words beside
 * it, such as a figure or the name of the source.
 */
export const LabelLine = ({ label, children }: { label: string; children: ReactNode }) => (
  <span>
    <span className={styles.label}>{label.endsWith("?") ? label : `${label}:`} </span>
    <bdi>{children}</bdi>
  </span>
);

export const IMPACT_LABEL_KEYS: Record<Impact, string> = {
  hoch: "calendar.filterHigh",
  mittel: "calendar.filterMedium",
  niedrig: "calendar.filterLow",
  unbekannt: "calendar.impactUnknown",
};

interface ImpactProps {
  event: { wirkung: Impact; verifizierung: string };
  /** The source itself names the impact. */
  isConfirmed: boolean;
}

export function ImpactText({ event: { wirkung, verifizierung }, isConfirmed }: ImpactProps) {
  const t = useT();
  const words = [
    t(IMPACT_LABEL_KEYS[wirkung]),
    wirkung !== "unbekannt" && !isConfirmed && t("calendar.editorialImpact"),
    verifizierung === "unbestaetigt" && t("calendar.unverified"),
  ];
  return (
    <span className={styles.impact} data-impact={wirkung}>
      {words.filter(Boolean).join(" · ")}
    </span>
  );
}

/** Below this a text is always shown whole. */
const CUT_FROM = 100;

/** Those that an entry may have cut. */
export const WholeTexts = ({ of: texts }: { of: readonly string[] }) =>
  texts
    .filter((text) => text.length > CUT_FROM)
    .map((text) => (
      <p key={text}>
        <bdi>{text}</bdi>
      </p>
    ));

/** A moment in UTC and in the zone given. */
export function UtcLocalStamp({ stamp, zone }: { stamp: string | null; zone: string }) {
  const t = useT();
  const time = formatEventTime(stamp, dateLocale(), zone);
  if (!time) return t("newsFeed.unknownTime");
  return (
    <>
      <time dateTime={stamp ?? undefined}>{time.utc}</time>{" "}
      <span className={styles.local}>{`${time.local} · ${time.zone}`}</span>
    </>
  );
}
