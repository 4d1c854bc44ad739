import { useState } from "react";
import { useReports } from "../../state/use-answer";
import { useT } from "../../texts";
import { Disclosure } from "../../ui";
import type { BeginnerBlock, BeginnerExplanation } from "../events/beginner";
import type { CalendarEvent } from "../events/calendar-window";
import list from "../events/EventList.module.css";
import { LabelLine } from "../events/EventParts";
import { fetchEventExplanation } from "../events/event-client";
import styles from "./Calendar.module.css";

/** Explains an event in plain words. A missing explanation is requested only when the user opens this section. */
export function CalendarBeginnerExplanation({ event }: { event: CalendarEvent }) {
  const t = useT();
  const { block, isPending, onOpen } = useBeginnerBlock(event);
  const explanation = block?.erklaerung;
  return (
    <Disclosure title={t("calendar.beginner.title")} onOpen={onOpen}>
      <div className={styles.explanation}>
        <p className={list.note}>{t("calendar.beginner.aiNotice")}</p>
        {isPending && <p role="status">{t("calendar.beginner.loading")}</p>}
        {explanation && <Explanation explanation={explanation} />}
        {!explanation && !isPending && <p>{t("calendar.beginner.unavailable")}</p>}
        {block && <Figures block={block} />}
        <p className={list.note}>{t("calendar.beginner.caution")}</p>
      </div>
    </Disclosure>
  );
}

function useBeginnerBlock(event: CalendarEvent) {
  const { eventId, zeitUtc, version, ist, erwartet, vorher, anfaenger } = event;
  // An explanation is valid only for these figures, so a new one is requested when any of them changes.
  const key = JSON.stringify([eventId, zeitUtc, version, ist, erwartet, vorher]);
  const [openedFor, setOpenedFor] = useState<string | null>(null);
  const isWanted = openedFor === key && !anfaenger?.erklaerung && zeitUtc !== null;
  const { block } = useReports<{ block?: BeginnerBlock | null }>(isWanted ? key : null, {}, (tell) => {
    const abort = new AbortController();
    void fetchBlock(event, abort.signal).then((found) => tell({ block: found }));
    return () => abort.abort();
  });
  return {
    block: block ?? anfaenger ?? null,
    isPending: isWanted && block === undefined,
    onOpen: () => setOpenedFor(key),
  };
}

/**
 * Requests the explanation of an event. Returns null if there is none, or if the event has changed since it was loaded.
 */
async function fetchBlock(event: CalendarEvent, signal: AbortSignal): Promise<BeginnerBlock | null> {
  const result = await fetchEventExplanation(event, signal);
  const found = result.ok ? result.window.ereignisse.find(({ eventId }) => eventId === event.eventId) : undefined;
  const isSame = (["version", "ist", "erwartet", "vorher"] as const).every((field) => found?.[field] === event[field]);
  return (isSame && found?.anfaenger) || null;
}

function Explanation({ explanation }: { explanation: BeginnerExplanation }) {
  const t = useT();
  const { titelEinfach, wasPassiert, wer, warumWichtig, begriffe, einordnung, tendenz } = explanation;
  return (
    <>
      <b>{titelEinfach}</b>
      <p>{wasPassiert}</p>
      <LabelLine label={t("calendar.beginner.who")}>{wer}</LabelLine>
      <LabelLine label={t("calendar.beginner.why")}>{warumWichtig}</LabelLine>
      {begriffe.map(({ begriff, erklaerung }, index) => (
        <p key={index}>
          <b>
            <bdi>{begriff}</bdi>:
          </b>{" "}
          {erklaerung}
        </p>
      ))}
      {einordnung && <p>{einordnung}</p>}
      <LabelLine label={t("calendar.beginner.higher")}>{tendenz.hoeher}</LabelLine>
      <LabelLine label={t("calendar.beginner.lower")}>{tendenz.niedriger}</LabelLine>
    </>
  );
}

function Figures({ block }: { block: BeginnerBlock }) {
  const t = useT();
  const { artHinweis, zahlen, kontosymbole, kontosymboleHinweis, quelleHinweis } = block;
  return (
    <>
      <p>{artHinweis}</p>
      <div className={list.line}>
        <LabelLine label={t("news.forecastLabel")}>{zahlen.erwartet}</LabelLine>
        <LabelLine label={t("news.previousLabel")}>{zahlen.vorher}</LabelLine>
        <LabelLine label={t("news.actualLabel")}>{zahlen.ist}</LabelLine>
      </div>
      <LabelLine label={t("calendar.beginner.markets")}>{kontosymbole.join(", ") || "—"}</LabelLine>
      <p className={list.note}>{kontosymboleHinweis}</p>
      <p className={list.note}>{quelleHinweis}</p>
    </>
  );
}
