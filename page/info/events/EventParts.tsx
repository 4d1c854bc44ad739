import type { ReactNode } from "react";
import { useT } from "../../texts";
import { dateLocale } from "../../texts/times";
import styles from "./EventParts.module.css";
import { formatEventTime } from "./event-time";
import type { Impact } from "./event-window";

/**
 * Shows a label and its value. The value is in a `bdi` element, so that right-to-left characters from a source can't
 * reorder the text beside the value.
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
  /** True if the source itself states the impact. False if editors have estimated it. */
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

/** Texts up to this length aren't repeated in the details, because the list normally shows them in full. */
const CUT_FROM = 100;

/** Shows the full text of long titles and market names, because the list may cut them off. */
export const WholeTexts = ({ of: texts }: { of: readonly string[] }) =>
  texts
    .filter((text) => text.length > CUT_FROM)
    .map((text) => (
      <p key={text}>
        <bdi>{text}</bdi>
      </p>
    ));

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
