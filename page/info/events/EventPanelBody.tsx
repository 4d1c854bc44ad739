import type { ReactNode } from "react";
import { useToday } from "../../state/use-now";
import { useT } from "../../texts";
import { formatDateTime, formatTimeOfDay } from "../../texts/times";
import { classes, ErrorState, LoadingState, Notice, PanelBody } from "../../ui";
import styles from "./EventList.module.css";
import type { EventFailure } from "./event-client";
import type { EventLoad } from "./use-event-window";

interface Props<W> {
  load: EventLoad<W>;
  /** The text key of the message for each kind of failure. */
  failures: Record<Exclude<EventFailure["reason"], "aborted">, string>;
  loadingText: string;
  children(window: W): ReactNode;
}

/**
 * Shows news or calendar events, or why they can't be loaded. If only a refresh failed, the old events stay, with their
 * age and the time of the next try.
 */
export function EventPanelBody<W>({ load, failures, loadingText, children }: Props<W>) {
  const t = useT();
  const today = useToday();
  const { window, receivedAt, failure, nextTryAt } = load;
  const text = failure && failure.reason !== "aborted" ? t(failures[failure.reason]) : null;
  const next = nextTryAt === null ? undefined : t("news.nextTry", { time: formatTimeOfDay(nextTryAt, today) });
  if (!window)
    return (
      <PanelBody>
        {text === null ? <LoadingState title={loadingText} /> : <ErrorState title={text} detail={next} />}
      </PanelBody>
    );
  const age = `${t("newsFeed.retrieved")}: ${formatDateTime(receivedAt)}`;
  return (
    <PanelBody>
      {text !== null && (
        <div className={styles.failure}>
          <Notice tone="warning">{[text, next, age].filter(Boolean).join(" · ")}</Notice>
        </div>
      )}
      {/* Use the same element with and without a failure. Otherwise, React would replace the list, and it would jump. */}
      <div className={classes(text !== null && styles.old)}>{children(window)}</div>
    </PanelBody>
  );
}
