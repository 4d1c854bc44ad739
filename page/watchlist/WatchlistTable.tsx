import { ArrowLeftRight, ChartCandlestick, Star } from "lucide-react";
import { type KeyboardEvent, type RefObject, useCallback, useEffect, useMemo, useRef, useState } from "react";
import type { LinkGroup } from "../state/types";
import { FavoritesStore } from "../state/workspace/favorites-store";
import { SymbolGroupStore } from "../state/workspace/symbol-groups-store";
import { useT } from "../texts";
import { classes, fittingColumns, type MenuEntries, type Sort, sortRows, Table, useRoom } from "../ui";
import { watchlistColumns } from "./columns";
import { openRow, openRowInChart, openRowInTrade } from "./open-row";
import { rowOf, symbolOf, useRowDrag } from "./use-row-drag";
import type { Watchlist } from "./use-watchlist";
import styles from "./Watchlist.module.css";
import type { WatchRow } from "./watch-rows";

/** The minimum width, in px, of a table that has room to show where each price comes from. */
const ROOMY_WIDTH = 380;
const HIDDEN_FIRST = ["ask", "favourite", "change"];
const SORT_AGAIN_MS = 5000;

export function WatchlistTable({ rows, book, group }: Pick<Watchlist, "rows" | "book"> & { group: LinkGroup }) {
  const t = useT();
  const [place, { width, press }] = useRoom();
  const [selected, select] = useState<string | null>(null);
  const [sort, setSort] = useState<Sort | null>(null);
  const shown = useSortedAgain(rows, sort, place);
  const groupSymbol = SymbolGroupStore((state) => (group === "none" ? null : state.groupSymbols[group]));

  const latest = useRef<(symbol: string) => void>(() => {});
  const remove = useCallback((symbol: string) => latest.current(symbol), []);
  const isCompact = width < ROOMY_WIDTH;
  const columns = useMemo(
    () => fittingColumns(watchlistColumns({ t, book, isCompact, press, remove }), width, HIDDEN_FIRST),
    [t, book, isCompact, press, remove, width],
  );
  latest.current = (symbol) => {
    if (symbol === selected) {
      const order = sortRows(shown, columns, sort);
      const at = order.findIndex((row) => row.symbol === symbol);
      select((order[at + 1] ?? order[at - 1])?.symbol ?? null);
    }
    FavoritesStore.getState().remove(symbol);
  };

  const isSorted = sort !== null;
  const canMove = useCallback(
    (symbol: string) => !isSorted && rows.some((row) => row.symbol === symbol && !row.isAiOnly),
    [rows, isSorted],
  );
  const drag = useRowDrag(canMove);
  const onKeyDownCapture = (event: KeyboardEvent) => {
    const at = rows.findIndex(({ symbol }) => symbol === selected);
    const row = rows[at];
    if (!row || row.isAiOnly || (event.target as Element).getAttribute("role") !== "grid") return;
    const other = event.altKey ? { ArrowUp: at - 1, ArrowDown: at + 2 }[event.key] : undefined;
    if (event.key === "Delete" || event.key === "Backspace") remove(row.symbol);
    else if (other !== undefined) {
      if (canMove(row.symbol) && other >= 0) moveTo(row.symbol, rows[other]);
    } else return;
    event.preventDefault();
    event.stopPropagation();
  };

  const rowMenu = (row: WatchRow): MenuEntries => [
    {
      icon: <Star />,
      label: t(row.isAiOnly ? "watchlist.kiMakeFavorite" : "watchlist.removeFavorite"),
      onSelect: () => (row.isAiOnly ? FavoritesStore.getState().add(row.symbol) : remove(row.symbol)),
    },
    { icon: <ChartCandlestick />, label: t("watchlist.openChart"), onSelect: () => openRowInChart(row, group) },
    { icon: <ArrowLeftRight />, label: t("watchlist.openInTrade"), onSelect: () => openRowInTrade(row) },
  ];
  return (
    <div
      ref={place}
      className={styles.place}
      {...drag}
      onKeyDownCapture={onKeyDownCapture}
      onContextMenuCapture={({ target }) => select((last) => symbolOf(rowOf(target)) ?? last)}
    >
      <Table
        label="Watchlist"
        className={classes(styles.table, isCompact && styles.small)}
        columns={columns}
        rows={shown}
        rowKey={({ symbol }) => symbol}
        rowClass={({ symbol, account }) =>
          groupSymbol !== null && [symbol, account?.name].includes(groupSymbol) ? styles.coupled : undefined
        }
        rowMenu={rowMenu}
        selected={selected}
        onSortChange={setSort}
        onMove={({ symbol }) => select(symbol)}
        onSelect={(row) => {
          select(row.symbol);
          openRow(row, group);
        }}
        onActivate={(row) => openRow(row, group)}
      />
    </div>
  );
}

/** Moves a favourite in front of `other`, or to the end if `other` isn't a favourite. */
const moveTo = (symbol: string, other: WatchRow | undefined) =>
  FavoritesStore.getState().move(symbol, other && !other.isAiOnly ? other.symbol : null);

/**
 * Returns a new list every few seconds while the table is sorted by the day's change, so that the table sorts the rows
 * again. Waits while the pointer is over the table, so that no row moves under the pointer.
 */
function useSortedAgain(
  rows: readonly WatchRow[],
  sort: Sort | null,
  place: RefObject<HTMLElement | null>,
): readonly WatchRow[] {
  const [round, setRound] = useState(0);
  const isMoving = sort?.column === "change";
  useEffect(() => {
    if (!isMoving) return;
    const timer = setInterval(() => {
      if (!place.current?.matches(":hover")) setRound((last) => last + 1);
    }, SORT_AGAIN_MS);
    return () => clearInterval(timer);
  }, [isMoving, place]);
  return useMemo(() => [...rows], [rows, round]);
}
