import { CalendarDays, ChevronDown, ChevronRight, Minus, X, Zap } from "lucide-react";
import { useState } from "react";
import { useT } from "../../texts";
import { Badge, Button, IconButton, Select } from "../../ui";
import { ActualValueProvenance } from "../events/ActualValueProvenance";
import { EventModelCard } from "../events/EventModelCard";
import { LabelLine } from "../events/EventParts";
import styles from "./Banner.module.css";
import type { BannerEvent } from "./banner-events";
import { DISPLAY_COUNTS, readNewsDisplayCount, saveNewsDisplayCount } from "./banner-storage";
import { headlineOf, impactOf, nameOf } from "./banner-texts";
import { CalendarAge } from "./CalendarAge";
import { formatReactionPercent, type MarketReaction, reactionReading } from "./market-reaction";
import type { Countdown } from "./use-banner";

interface Props {
  countdown: Countdown;
  onOpenCalendar(): void;
  onMinimise(): void;
}

const MARKETS_SHOWN = 6;
const SIMULTANEOUS_SHOWN = 4;

/** Shows the details of an event: its figures, the simultaneous events, and the reaction of the markets. */
export function CountdownDetails({ countdown, onOpenCalendar, onMinimise }: Props) {
  const t = useT();
  const { focus, events, status, age, reactions, setFocus, dismiss } = countdown;
  const [isExplained, setExplained] = useState(false);
  const [displayCount, setDisplayCount] = useState(readNewsDisplayCount);
  const { title, rest } = headlineOf(t, countdown);
  const others = events.slice(1);
  const listed = displayCount === "all" ? events : events.slice(0, Number(displayCount));
  return (
    <div role="alert" aria-label={t("news.ariaWarning")} className={styles.details} data-status={status}>
      <header className={styles.head}>
        <IconButton size="small" label={t("news.bannerMinimieren")} icon={<Zap />} onClick={onMinimise} />
        <h3 className={styles.headline}>
          <bdi>{title}</bdi> {rest}
        </h3>
        <IconButton size="small" label={t("news.bannerMinimieren")} icon={<Minus />} onClick={onMinimise} />
        <IconButton size="small" label={t("news.dismiss")} icon={<X />} onClick={dismiss} />
      </header>
      <CalendarAge age={age} />
      <Figures event={focus} />
      {others.length > 0 && <Simultaneous events={others} onOpenCalendar={onOpenCalendar} />}
      {status === "active" && reactions.length > 0 && <Reactions reactions={reactions} />}
      {status === "active" && !focus.einordnung && focus.interpretation && !isExplained && (
        <LabelLine label={t("calendar.aiInterpretation")}>{focus.interpretation}</LabelLine>
      )}
      <div className={styles.controls}>
        {events.length > 1 && (
          <>
            <Select
              layout="inline"
              label={t("news.selectEvent")}
              value={focus.id}
              onChange={setFocus}
              options={[...events]
                .sort((a, b) => a.title.localeCompare(b.title))
                .map((event) => ({ value: event.id, label: nameOf(event) }))}
            />
            <Select
              layout="inline"
              label={t("news.displayCount")}
              value={displayCount}
              onChange={(count) => {
                setDisplayCount(count);
                saveNewsDisplayCount(count);
              }}
              options={DISPLAY_COUNTS.map((value) => ({
                value,
                label: value === "all" ? t("news.displayAll") : value,
              }))}
            />
          </>
        )}
        <Button
          size="small"
          icon={isExplained ? <ChevronDown /> : <ChevronRight />}
          aria-expanded={isExplained}
          onClick={() => setExplained(!isExplained)}
        >
          {t("news.explainTitle")}
        </Button>
        <Button size="small" icon={<CalendarDays />} onClick={onOpenCalendar}>
          {t("news.openCalendar")}
        </Button>
      </div>
      {isExplained && <Explanation event={focus} isActive={status === "active"} />}
      {listed.map((event) => (
        <EventModelCard key={event.id} event={event} expanded={isExplained} />
      ))}
    </div>
  );
}

function Figures({ event }: { event: BannerEvent }) {
  const t = useT();
  const { forecastStr, previousStr, actualStr, markets, einordnung } = event;
  return (
    <div className={styles.facts}>
      <span>{impactOf(t, event)}</span>
      {forecastStr && <LabelLine label={t("news.forecastLabel")}>{forecastStr}</LabelLine>}
      {previousStr && <LabelLine label={t("news.previousLabel")}>{previousStr}</LabelLine>}
      {actualStr && (
        <span>
          <LabelLine label={t("news.actualLabel")}>{actualStr}</LabelLine>{" "}
          <ActualValueProvenance actual={actualStr} model={einordnung} />
        </span>
      )}
      {markets.length > 0 && (
        <LabelLine label={t("news.affectsLabel")}>
          <span className={styles.markets}>
            {[...new Set(markets)].slice(0, MARKETS_SHOWN).map((market) => (
              <Badge key={market}>{market}</Badge>
            ))}
          </span>
        </LabelLine>
      )}
    </div>
  );
}

function Simultaneous({ events, onOpenCalendar }: { events: readonly BannerEvent[]; onOpenCalendar(): void }) {
  const t = useT();
  const more = events.length - SIMULTANEOUS_SHOWN;
  return (
    <div className={styles.facts}>
      <span className={styles.label}>{t("news.gleichzeitigLabel")}:</span>
      {events.slice(0, SIMULTANEOUS_SHOWN).map((event) => {
        const [arrow, comparison] = deviationOf(event);
        const hint = nameOf(event) + (comparison ? ` — ${t(comparison)}` : "");
        return (
          <span key={event.id} data-tooltip={hint}>
            <bdi>{nameOf(event)}</bdi>
            {event.actualStr && (
              <>
                {" "}
                <bdi>{event.actualStr}</bdi>
                {arrow}
              </>
            )}{" "}
            <ActualValueProvenance actual={event.actualStr} model={event.einordnung} />
            {event.forecastStr && (
              <>
                {" ("}
                <bdi>{event.forecastStr}</bdi>)
              </>
            )}
          </span>
        );
      })}
      {more > 0 && (
        <Button size="small" variant="ghost" onClick={onOpenCalendar}>
          {t("news.gleichzeitigMehr", { n: more })}
        </Button>
      )}
    </div>
  );
}

function deviationOf({ actual, forecast }: BannerEvent): [arrow: string, text?: string] {
  if (actual === null || forecast === null || actual === forecast) return [""];
  return actual > forecast ? [" ▲", "news.sleHigherThanExpected"] : [" ▼", "news.sleLowerThanExpected"];
}

const READINGS = { neutral: "news.lesartNeutral", long: "news.lesartLong", short: "news.lesartShort" };

function Reactions({ reactions }: { reactions: readonly MarketReaction[] }) {
  const t = useT();
  return (
    <div className={styles.facts}>
      <span className={styles.label} data-tooltip={t("news.reaktionHinweis")}>
        {t("news.reaktionLabel")}:
      </span>
      {reactions.map((reaction) => {
        const reading = reactionReading(reaction);
        return (
          <span key={reaction.symbol}>
            <bdi>{reaction.symbol}</bdi>{" "}
            <span className={styles[reading]}>
              {formatReactionPercent(reaction.pct)} {t(READINGS[reading])}
            </span>
          </span>
        );
      })}
      <span className={styles.label}>{t("news.reaktionKurz")}</span>
    </div>
  );
}

function Explanation({ event, isActive }: { event: BannerEvent; isActive: boolean }) {
  const t = useT();
  const { explanation, scenarios, interpretation, einordnung } = event;
  return (
    <div className={styles.explanation}>
      {explanation && <p>{explanation}</p>}
      {!isActive && !einordnung && scenarios && (
        <div className={styles.scenarios}>
          {(["better", "worse"] as const).map((side) => (
            <section key={side}>
              <h4>{t(side === "better" ? "calendar.beginner.higher" : "calendar.beginner.lower")}</h4>
              <p>{scenarios[side]}</p>
            </section>
          ))}
        </div>
      )}
      {isActive && !einordnung && interpretation && (
        <LabelLine label={t("calendar.aiInterpretation")}>{interpretation}</LabelLine>
      )}
      <p className={styles.label}>{t("calendar.disclaimer")}</p>
    </div>
  );
}
