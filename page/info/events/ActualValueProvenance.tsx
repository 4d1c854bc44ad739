import { useT } from "../../texts";
import { dateLocale } from "../../texts/times";
import { isInstant } from "./checks";
import type { EventClassification } from "./classification";
import { LabelLine } from "./EventParts";
import styles from "./EventParts.module.css";
import { formatTimeNote } from "./event-time";

interface Props {
  /** The released figure whose origin is shown. */
  actual: string | null;
  model: EventClassification | null | undefined;
}

/** Shows whether a released figure is preliminary or official, who published it, and when it was recorded. */
export function ActualValueProvenance({ actual, model }: Props) {
  const t = useT();
  if (!actual) return null;
  // The server may have described an earlier figure. If so, ignore its description and show that the origin is unknown.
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
