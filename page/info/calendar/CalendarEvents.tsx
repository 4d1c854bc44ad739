import { useMemo, useState } from "react";
import { useT } from "../../texts";
import { dateLocale } from "../../texts/times";
import { Button, Disclosure, EmptyState, Notice } from "../../ui";
import { countdownStatus } from "../banner/banner-events";
import type { CalendarEvent, CalendarSource, CalendarWindow } from "../events/calendar-window";
import { EventGroup } from "../events/EventGroup";
import list from "../events/EventList.module.css";
import { LabelLine } from "../events/EventParts";
import { formatEventTime, systemZone } from "../events/event-time";
import { confirmedImpacts, hasProblem, type Impact } from "../events/event-window";
import styles from "./Calendar.module.css";
import { CalendarEventCard } from "./CalendarEventCard";
import { calendarDays } from "./calendar-days";

interface Props {
  window: CalendarWindow;
  impact: Impact | "all";
  now: number;
}

const PAGE = 200;

/** Shows the events, grouped by day. At first, only the first `PAGE` events are shown. */
export function CalendarEvents({ window, impact, now }: Props) {
  const t = useT();
  const [most, setMost] = useState(PAGE);
  const { ereignisse, quellen, incomplete } = window;
  const { days, hasMore } = useMemo(() => calendarDays(ereignisse, impact, most), [ereignisse, impact, most]);
  const isConfirmed = useMemo(() => confirmedImpacts(quellen), [quellen]);
  const zone = systemZone();
  return (
    <div className={list.content} data-list="events">
      <Disclosure title={t("calendar.valueHelp.title")}>
        <ValueHelp />
      </Disclosure>
      <p className={list.note}>{t("calendar.scheduledOnly")}</p>
      {incomplete && (
        <div role="status">
          <Notice>{t("calendar.coverageIncomplete")}</Notice>
        </div>
      )}
      {quellen.map((source, at) => (
        <SourceLine key={at} source={source} now={now} zone={zone} />
      ))}
      {days.map(({ date, events }) => (
        <section key={date}>
          <h3 className={list.heading}>{date || t("calendar.timeUnknown")}</h3>
          <EventGroup entries={events}>
            {(event) => (
              <CalendarEventCard
                key={event.eventId}
                event={event}
                impactConfirmed={isConfirmed(event)}
                minutesLeft={minutesTo(event, now)}
                zone={zone}
              />
            )}
          </EventGroup>
        </section>
      ))}
      {days.length === 0 && <EmptyState title={t(emptyKey(incomplete, impact))} />}
      {hasMore && <Button onClick={() => setMost(most + PAGE)}>{t("calendar.showMore")}</Button>}
    </div>
  );
}

/** Returns the text for an empty list. It says "no events" only if the data is complete. */
function emptyKey(incomplete: boolean, impact: Impact | "all"): string {
  if (incomplete) return "calendar.emptyIncomplete";
  return impact === "all" ? "calendar.dayEmpty" : "calendar.empty";
}

function minutesTo({ zeitGenau, zeitUtc }: CalendarEvent, now: number): number | null {
  if (!zeitGenau || !zeitUtc) return null;
  const { secondsToEvent } = countdownStatus(Date.parse(zeitUtc), now);
  return secondsToEvent >= 1 && secondsToEvent <= 3600 ? Math.ceil(secondsToEvent / 60) : null;
}

function SourceLine({ source, now, zone }: { source: CalendarSource; now: number; zone: string }) {
  const t = useT();
  const fetched = formatEventTime(source.letzterErfolgUtc, dateLocale(), zone);
  return (
    <p className={list.note}>
      <LabelLine label={t("calendar.source")}>{source.quelle}</LabelLine>
      {" · "}
      <LabelLine label={t("calendar.sourceUpdated")}>{fetched?.local ?? "—"}</LabelLine>
      {hasProblem(source, now) && <span className={list.doubtful}> {t("calendar.sourceProblem")}</span>}
    </p>
  );
}

const VALUES = ["forecast", "previous", "actual"];

function ValueHelp() {
  const t = useT();
  return (
    <div className={styles.explanation}>
      <dl className={styles.values}>
        {VALUES.map((value) => (
          <div key={value}>
            <dt>{t(`news.${value}Label`)}</dt>
            <dd>{t(`calendar.valueHelp.${value}`)}</dd>
          </div>
        ))}
      </dl>
      <p>{t("calendar.valueHelp.missing")}</p>
      <p>{t("calendar.valueHelp.comparison")}</p>
    </div>
  );
}
