import { useT } from "../../texts";
import styles from "../events/EventList.module.css";
import { LabelLine, UtcLocalStamp } from "../events/EventParts";
import { isPaused } from "../events/event-window";
import type { NewsSource } from "../events/news-window";

/** Shows for each source when it was last fetched, and whether it has a problem. */
export function NewsSources({ sources, now, zone }: { sources: readonly NewsSource[]; now: number; zone: string }) {
  const t = useT();
  if (sources.length === 0) return <p>{t("newsFeed.noSource")}</p>;
  const stamp = (key: string, time: string | null) => (
    <LabelLine label={t(key)}>
      <UtcLocalStamp stamp={time} zone={zone} />
    </LabelLine>
  );
  return (
    <ul>
      {sources.map((source) => (
        <li key={source.quelle} className={styles.line}>
          <b>
            <bdi>{source.quelle}</bdi>
          </b>
          {stamp("newsFeed.lastSuccess", source.letzterErfolgUtc)}
          {stamp("newsFeed.lastAttempt", source.letzterVersuchUtc)}
          <span>{t("newsFeed.minInterval", { seconds: source.minAbstandSek })}</span>
          {(source.letzterFehler || source.quarantaeneGrund) && (
            <span className={styles.doubtful}>
              <LabelLine label={t("calendar.sourceProblem")}>
                {[source.letzterFehler, source.quarantaeneGrund].filter(Boolean).join(" ")}
              </LabelLine>
            </span>
          )}
          {isPaused(source, now) && stamp("newsFeed.pausedUntil", source.gesperrtBisUtc)}
        </li>
      ))}
    </ul>
  );
}
