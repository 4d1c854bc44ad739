import { useCallback, useDeferredValue, useMemo, useRef } from "react";
import type { JournalPosition, JournalScreenshot } from "../../state/server/journal-routes";
import { worldTime } from "../../state/when";
import { useT } from "../../texts";
import { formatShortDateTime } from "../../texts/times";
import { type Column, Cut, CutName, EmptyState, FittingTable, formatProfit, gainClass, profitWidth } from "../../ui";
import { PositionNoteEditor } from "../notes/PositionNoteEditor";
import { attachedTo } from "./Attachments";
import styles from "./JournalTable.module.css";
import { accountOf, formatJournalDuration, hasWords, searchText } from "./journal-rules";
import { normaliseJournalSide } from "./position-events";
import type { Journal } from "./use-journal";

interface Props {
  journal: Journal;
  positions: readonly JournalPosition[];
  search: string;
  nameOf: (account: string) => string;
  onPicture: (picture: JournalScreenshot) => void;
}

const HIDDEN_FIRST = ["account", "duration", "opened", "side"];
const CURRENCY_WIDTH = 30;

export function JournalTable({ journal, positions, search, nameOf, onPicture }: Props) {
  const t = useT();
  const { index, analysis } = journal;
  const amountWidth = useMemo(() => profitWidth(positions.map(({ ergebnis }) => ergebnis?.betrag)), [positions]);
  const columns = useColumns(journal, nameOf, amountWidth);
  const texts = useMemo(() => {
    const now = worldTime();
    return positions.map((position) =>
      searchText(position, nameOf(accountOf(position)), index.matchJournalNotes(position, now)),
    );
  }, [positions, index, nameOf]);
  // Let React update the search field first and the rows afterwards, so that typing stays fast.
  const wanted = useDeferredValue(search.trim());
  const rows = useMemo(
    () => (wanted ? positions.filter((_, at) => hasWords(texts[at] ?? "", wanted)) : positions),
    [positions, texts, wanted],
  );
  const empty = wanted ? "keinTreffer" : analysis?.tabelle === false ? "keineTabelle" : "leer";
  return (
    <FittingTable
      label={t("tagebuch.titel")}
      columns={columns}
      hiddenFirst={HIDDEN_FIRST}
      rows={rows}
      rowKey={keyOf}
      search={wanted}
      empty={<EmptyState title={t(`tagebuch.${empty}`)} />}
      detail={useCallback((position: JournalPosition) => attachedTo(position, index, onPicture), [index, onPicture])}
    />
  );
}

const keyOf = ({ schluessel }: JournalPosition) => schluessel;

function useColumns(
  { index, notesSince, noteSaved }: Journal,
  nameOf: Props["nameOf"],
  amountWidth: number,
): readonly Column<JournalPosition>[] {
  const t = useT();
  const latest = useRef({ index, notesSince });
  latest.current = { index, notesSince };
  return useMemo(
    () => [
      {
        id: "symbol",
        header: t("tagebuch.instrument"),
        width: 76,
        cell: ({ instrument }) => (
          <Cut>
            <b>{instrument}</b>
          </Cut>
        ),
      },
      {
        id: "side",
        header: t("tagebuch.richtung"),
        width: 56,
        cell: ({ richtung }) => (
          <span className={["long", "short"].includes(richtung) ? gainClass(richtung === "long") : styles.other}>
            {richtung}
          </span>
        ),
      },
      {
        id: "opened",
        header: t("tagebuch.eroeffnet"),
        width: 96,
        cell: ({ eroeffnetMs }) => formatShortDateTime(eroeffnetMs),
      },
      {
        id: "duration",
        header: t("tagebuch.dauer"),
        width: 60,
        cell: (position) => formatJournalDuration(position, t("tagebuch.offenKurz")),
      },
      {
        id: "result",
        header: t("tagebuch.ergebnis"),
        align: "right",
        width: Math.max(104, amountWidth + CURRENCY_WIDTH),
        cell: ({ ergebnis }) => (
          <span className={ergebnis ? gainClass(ergebnis.betrag >= 0) : styles.other}>
            {ergebnis ? `${formatProfit(ergebnis.betrag)} ${ergebnis.waehrung}` : "—"}
          </span>
        ),
      },
      {
        id: "account",
        header: t("tagebuch.konto"),
        width: 120,
        cell: (position) => <CutName>{nameOf(accountOf(position))}</CutName>,
      },
      {
        id: "note",
        header: t("tagebuch.notiz"),
        align: "center",
        width: 48,
        fixed: true,
        cell: (position) => {
          // If the position's old note isn't loaded, don't offer the editor, because saving would replace that note.
          const isKnown = (since: number) => position.eroeffnetMs >= since;
          if (!isKnown(notesSince)) return <span data-tooltip={t("tagebuch.notizenUnbekannt")}>…</span>;
          const own = index.matchJournalNotes(position, worldTime()).eigene;
          return (
            <PositionNoteEditor
              klein
              quelle={sourceOf(position)}
              kontoId={accountOf(position)}
              symbol={position.instrument}
              seite={normaliseJournalSide(position.richtung)}
              positionKey={position.schluessel}
              zeitMs={position.eroeffnetMs + 1000}
              vorbelegung={own ?? undefined}
              neueste={() => {
                const { notesSince: since, index: newest } = latest.current;
                return (isKnown(since) ? newest.matchJournalNotes(position, worldTime()).eigene : own) ?? undefined;
              }}
              onGespeichert={noteSaved}
            />
          );
        },
      },
    ],
    [t, index, notesSince, noteSaved, nameOf, amountWidth],
  );
}

function sourceOf({ quelle }: JournalPosition) {
  return quelle === "mt4" || quelle === "mt5" || quelle === "bitget-spot" ? quelle : "bitget-futures";
}
