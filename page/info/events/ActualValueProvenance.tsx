import { useT } from "../../texts";
import { dateLocale } from "../../texts/times";
import { isInstant } from "./checks";
import type { EventClassification } from "./classification";
import { LabelLine } from "./EventParts";
import styles from "./EventParts.module.css";
import { formatTimeNote } from "./event-time";

interface Props {
  /** The figure that it stands behind. */
  actual: string | null;
  model: EventClassification | null | undefined;
}

/** How far a released figure can be trusted, who gave it and when. */
export function ActualValueProvenance({ actual, model }: Props) {
  const t = useT();
  if (!actual) return null;
  // A classification of an older figure says nothing of this one.
  const fact = model?.tatsache.ist === actual ? model.tatsache : null;
  const status = fact?.istStatus ?? "unknown";
  const capturedAt = fact?.istErfasstUtc;
  return (
    <span className={styles.provenance}>
      <span data-doubtful={status === "vorlaeufig" || undefined}>{t(`news.model.actualStatus.${status}`)}</span>
      {" · "}
      <LabelLine label={t("news.model.source")}>{fact?.istQuelleAnzeige || t("news.model.sourceUnknown")}</LabelLine>
      {" · "}
      {isInstant(capturedAt) ? (
        <LabelLine label={t("news.model.capturedAt")}>
          <time dateTime={capturedAt}>{formatTimeNote(capturedAt, dateLocale())}</time>
        </LabelLine>
      ) : (
        t("news.model.ageUnknown")
      )}
    </span>
  );
}
