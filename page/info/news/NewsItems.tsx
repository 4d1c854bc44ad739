import { memo, useMemo, useState } from "react";
import { useT } from "../../texts";
import { Button, Disclosure, EmptyState, Notice } from "../../ui";
import { EventGroup } from "../events/EventGroup";
import styles from "../events/EventList.module.css";
import { ImpactText, LabelLine, UtcLocalStamp, WholeTexts } from "../events/EventParts";
import { systemZone } from "../events/event-time";
import { confirmedImpacts, hasProblem } from "../events/event-window";
import type { NewsEvent, NewsWindow } from "../events/news-window";
import { NewsSources } from "./NewsSources";

interface Props {
  window: NewsWindow;
  receivedAt: number;
  now: number;
}

const PAGE = 100;
const GROUP = 50;

/** Shows the news with a known publication time first, because all other news may be old items from an archive. */
export function NewsItems({ window, receivedAt, now }: Props) {
  const t = useT();
  const [most, setMost] = useState(PAGE);
  const { ereignisse, quellen, incomplete } = window;
  const isConfirmed = useMemo(() => confirmedImpacts(quellen), [quellen]);
  const known = ereignisse.filter((item) => item.sourcePublishedAtUtc !== null);
  const unknown = ereignisse.filter((item) => item.sourcePublishedAtUtc === null);
  const zone = systemZone();
  const listOf = (items: readonly NewsEvent[]) =>
    Array.from({ length: Math.ceil(items.length / GROUP) }, (_, at) => (
      <EventGroup key={at} entries={items.slice(at * GROUP, (at + 1) * GROUP)}>
        {(item) => <NewsItem key={item.eventId} item={item} isConfirmed={isConfirmed(item)} zone={zone} />}
      </EventGroup>
    ));
  return (
    <div className={styles.content} data-list="events">
      <p className={styles.note}>{t("newsFeed.scope")}</p>
      <p className={styles.note}>{t("newsFeed.polling")}</p>
      <p className={styles.note}>
        <LabelLine label={t("newsFeed.retrieved")}>
          <UtcLocalStamp stamp={new Date(receivedAt).toISOString()} zone={zone} />
        </LabelLine>
      </p>
      {incomplete && (
        <div role="status">
          <Notice>{t("newsFeed.incomplete")}</Notice>
        </div>
      )}
      {quellen.some((source) => hasProblem(source, now)) && (
        <Notice tone="warning">{`${t("calendar.sourceProblem")} · ${t("newsFeed.sourceStatus")}`}</Notice>
      )}
      <Disclosure title={t("newsFeed.sourceStatus")}>
        <NewsSources sources={quellen} now={now} zone={zone} />
      </Disclosure>
      {ereignisse.length === 0 && <EmptyState title={t("newsFeed.empty")} />}
      {known.length > 0 && (
        <section>
          <h3 className={styles.heading}>{`${t("newsFeed.knownPublications")} (${known.length})`}</h3>
          {listOf(known.slice(0, most))}
        </section>
      )}
      {unknown.length > 0 && (
        <section>
          <h3 className={styles.heading}>{`${t("newsFeed.unknownPublications")} (${unknown.length})`}</h3>
          <p className={styles.doubtful}>{t("newsFeed.importWarning")}</p>
          {listOf(unknown.slice(0, Math.max(0, most - known.length)))}
        </section>
      )}
      {ereignisse.length > most && <Button onClick={() => setMost(most + PAGE)}>{t("calendar.showMore")}</Button>}
    </div>
  );
}

const NewsItem = memo(function NewsItem(props: { item: NewsEvent; isConfirmed: boolean; zone: string }) {
  const { item, isConfirmed, zone } = props;
  const t = useT();
  const markets = item.maerkte.join(", ");
  return (
    <li className={styles.item}>
      <bdi className={styles.title}>{item.titel}</bdi>
      <div className={styles.small}>
        <span className={styles.markets}>
          <bdi>{item.quelle}</bdi>
          {item.land && ` · ${item.land}`}
          {item.maerkte.length > 0 && (
            <>
              {" · "}
              <bdi>{markets}</bdi>
            </>
          )}
        </span>
        <ImpactText event={item} isConfirmed={isConfirmed} />
        <LabelLine label={t("newsFeed.published")}>
          <UtcLocalStamp stamp={item.sourcePublishedAtUtc} zone={zone} />
        </LabelLine>
        <LabelLine label={t("newsFeed.received")}>
          <UtcLocalStamp stamp={item.receivedAtUtc} zone={zone} />
        </LabelLine>
      </div>
      <Disclosure title={t("calendar.details")}>
        <WholeTexts of={[item.titel, markets]} />
        <p>{item.quelleUrl ?? item.quelle}</p>
        {item.quelleLizenz && <p className={styles.note}>{item.quelleLizenz}</p>}
      </Disclosure>
    </li>
  );
});
