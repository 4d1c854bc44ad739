import { useMemo, useState } from "react";
import { useToday } from "../../state/use-now";
import { useT } from "../../texts";
import { formatClockTime } from "../../texts/times";
import { figuresText, type ProtokollEntry, ProtokollStore } from "../../trading/commands/protocol-store";
import {
  Button,
  CopyButton,
  Cut,
  classes,
  EmptyState,
  Panel,
  PanelBody,
  PanelToolbar,
  Segmented,
  ToolbarSpace,
} from "../../ui";
import styles from "./ProtokollPanel.module.css";

const FILTERS = ["alle", "klick", "order", "fuellung", "storno", "fehler"] as const;
type Filter = (typeof FILTERS)[number];

/** Shows the log of what the terminal did with the user's orders. The newest entry comes first. */
export function ProtokollPanel() {
  const t = useT();
  const entries = ProtokollStore((state) => state.eintraege);
  const [filter, setFilter] = useState<Filter>("alle");
  const rows = useMemo(() => entries.filter(({ art }) => filter === "alle" || art === filter), [entries, filter]);
  const isEmpty = entries.length === 0;
  return (
    <Panel>
      <PanelToolbar label={t("protokoll.art.alle")}>
        <Segmented
          label={t("protokoll.art.alle")}
          value={filter}
          onChange={setFilter}
          options={FILTERS.map((value) => ({ value, label: t(`protokoll.art.${value}`) }))}
        />
        <ToolbarSpace />
        <CopyButton
          size="small"
          disabled={isEmpty}
          title={t("protokoll.kopierenHint")}
          text={() => ProtokollStore.getState().alsText()}
          copied={t("protokoll.kopiert")}
        >
          {t("protokoll.kopieren")}
        </CopyButton>
        <Button
          size="small"
          disabled={rows.length === 0}
          onClick={() => ProtokollStore.getState().leeren(filter === "alle" ? undefined : filter)}
        >
          {t("protokoll.leeren")}
        </Button>
      </PanelToolbar>
      {/* The key makes React create a new list after a change of the filter, so that it starts with the newest entry. */}
      <PanelBody key={filter}>
        {rows.length === 0 ? (
          <EmptyState title={t(isEmpty ? "protokoll.leerHint" : "protokoll.keinTreffer")} />
        ) : (
          <ol className={styles.lines} aria-label="Protokoll">
            {rows.map((entry) => (
              <Line key={entry.nr} entry={entry} />
            ))}
          </ol>
        )}
      </PanelBody>
    </Panel>
  );
}

const TIME_LENGTH = "16:04:09".length;

function Line({ entry: { zeitMs, art, wo, text, zahlen } }: { entry: ProtokollEntry }) {
  const t = useT();
  const time = formatClockTime(zeitMs, useToday());
  return (
    <li className={styles.line}>
      <time className={classes(styles.time, time.length > TIME_LENGTH && styles.dated)}>{time}</time>
      <span className={classes(styles.kind, styles[art])}>{t(`protokoll.art.${art}`)}</span>
      <Cut className={styles.place}>{wo}</Cut>
      <Cut className={styles.text}>{[text, zahlen && figuresText(zahlen, "  ")].filter(Boolean).join("  ")}</Cut>
    </li>
  );
}
