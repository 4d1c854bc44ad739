import { memo } from "react";
import { useT } from "../../texts";
import { Badge, Disclosure } from "../../ui";
import { ActualValueProvenance } from "../events/ActualValueProvenance";
import type { CalendarEvent } from "../events/calendar-window";
import list from "../events/EventList.module.css";
import { ImpactText, LabelLine, UtcLocalStamp, WholeTexts } from "../events/EventParts";
import styles from "./Calendar.module.css";
import { CalendarBeginnerExplanation } from "./CalendarBeginnerExplanation";

interface Props {
  event: CalendarEvent;
  /** True if the data source of the event states the impact. False if the impact was estimated by editors. */
  impactConfirmed: boolean;
  /** The minutes until the event. Null unless the event begins within the next hour. */
  minutesLeft: number | null;
  zone: string;
}

const NONE = "—";

/** Memoized, because the list can have thousands of events. */
export const CalendarEventCard = memo(function CalendarEventCard(props: Props) {
  const { event, impactConfirmed, minutesLeft, zone } = props;
  const t = useT();
  const { titel, quelle, land, ist, erwartet, vorher, quelleUrl, quelleLizenz, einordnung } = event;
  return (
    <li className={list.item}>
      <div className={list.line}>
        <bdi className={list.title}>{titel}</bdi>
        {minutesLeft !== null && <Badge tone="warning">{t("news.minutesLeft", { minutes: minutesLeft })}</Badge>}
        <span className={styles.figures}>
          {erwartet && <LabelLine label={t("news.forecastLabel")}>{erwartet}</LabelLine>}
          {vorher && <LabelLine label={t("news.previousLabel")}>{vorher}</LabelLine>}
          {ist && <LabelLine label={t("news.actualLabel")}>{ist}</LabelLine>}
        </span>
      </div>
      <div className={list.small}>
        <ImpactText event={event} isConfirmed={impactConfirmed} />
        {event.zeitGenau ? (
          <span>
            <UtcLocalStamp stamp={event.zeitUtc} zone={zone} />
          </span>
        ) : (
          <span className={list.doubtful}>{t("calendar.timeUnknown")}</span>
        )}
        <span>
          <LabelLine label={t("calendar.source")}>{quelle}</LabelLine>
          {land && ` · ${land}`}
        </span>
        <ActualValueProvenance actual={ist} model={einordnung} />
      </div>
      <div className={styles.more}>
        <CalendarBeginnerExplanation event={event} />
        <Disclosure title={t("calendar.details")}>
          <div className={styles.explanation}>
            <WholeTexts of={[titel]} />
            <LabelLine label={t("news.forecastLabel")}>{erwartet ?? NONE}</LabelLine>
            <LabelLine label={t("news.previousLabel")}>{vorher ?? NONE}</LabelLine>
            <LabelLine label={t("news.actualLabel")}>{ist || t("calendar.actualMissing")}</LabelLine>
            <LabelLine label={t("calendar.source")}>{quelleUrl ?? quelle}</LabelLine>
            {quelleLizenz && <p className={list.note}>{quelleLizenz}</p>}
          </div>
        </Disclosure>
      </div>
    </li>
  );
});
