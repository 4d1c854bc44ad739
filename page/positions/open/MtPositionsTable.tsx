import { type Ref, useMemo, useRef } from "react";
import { type MtPosition, ticketKey } from "../../state/accounts/mt-position";
import { priceDigits } from "../../state/accounts/symbols/price-digits";
import { type Lookup, useT } from "../../texts";
import {
  type Column,
  Cut,
  classes,
  fittingColumns,
  formatLots,
  formatPrice,
  gainClass,
  isCompactIn,
  profitWidth,
  type Room,
  symbolWidth,
  Table,
  textSizeIn,
  useButtonsWidth,
  useRoom,
} from "../../ui";
import { formatProfit } from "../../ui/format";
import { AccountHeading } from "./AccountHeading";
import { isAccountLine, type PositionLine } from "./account-lines";
import styles from "./MtPositionsTable.module.css";
import { PositionActions } from "./PositionActions";
import type { PositionDesk } from "./position-desk";

interface MtPositionsTableProps {
  lines: readonly PositionLine[];
  /** The accounts whose positions are outdated, by connection id. */
  silent: ReadonlyMap<string, unknown>;
  desk: PositionDesk;
}

export function MtPositionsTable({ lines, silent, desk }: MtPositionsTableProps) {
  const t = useT();
  const [place, room] = useRoom();
  const [buttons, buttonsWidth] = useButtonsWidth();
  const longest = Math.max(0, ...lines.map((line) => (isAccountLine(line) ? 0 : (line.symbol?.length ?? 0))));
  // This width only grows. Otherwise, the columns would move each time the largest profit gains or loses a digit.
  const widest = useRef(0);
  widest.current = Math.max(widest.current, profitWidth(lines.map((line) => (isAccountLine(line) ? 0 : line.profit))));
  const amountWidth = widest.current;
  const columns = useMemo(() => {
    const all = columnsOf({ t, desk, room, longest, amountWidth, buttons, buttonsWidth });
    return withHeadings(fittingColumns(all, room.width, HIDDEN_FIRST));
  }, [t, desk, room, longest, amountWidth, buttons, buttonsWidth]);
  const lineClass = (line: PositionLine) => {
    if (isAccountLine(line)) return styles.account;
    return silent.has(line.connectionId) ? styles.old : undefined;
  };
  const editing = desk.state((state) => state.editing);
  // An account's heading sticks to the top of the list, and the open lot field contains what the user has typed.
  const isKept = (line: PositionLine) => isAccountLine(line) || rowKey(line) === editing;
  return (
    <div ref={place}>
      <Table
        label={t("menu.viewPanelPositions")}
        className={styles.table}
        isInFlow
        isTight
        hasSmallText={isCompactIn(room)}
        columns={columns}
        rows={lines}
        rowKey={lineKey}
        rowClass={lineClass}
        isKept={isKept}
      />
    </div>
  );
}

/** A narrow panel leaves out these columns, in this order. Side and volume come last, because a close needs them. */
const HIDDEN_FIRST = ["tp", "sl", "openPrice", "currentPrice", "profit", "side", "volume"];
const TINY_WIDTH = 360;

const lineKey = (line: PositionLine) => (isAccountLine(line) ? `account ${line.account}` : rowKey(line));

const rowKey = (row: MtPosition) =>
  // Without a ticket, only the data of a position can identify its row.
  ticketKey(row.connectionId, row.ticket ?? `${row.symbol} ${row.type} ${row.openTime} ${row.openPrice}`);

/** Returns columns that can also show an account's heading, which is a single cell across the whole table. */
const withHeadings = (columns: readonly Column<MtPosition>[]): Column<PositionLine>[] =>
  columns.map(({ sortBy: _, ...column }, at) => ({
    ...column,
    cell: (line) => (isAccountLine(line) ? at === 0 && <AccountHeading line={line} /> : column.cell(line)),
  }));

interface ColumnOptions {
  t: Lookup;
  desk: PositionDesk;
  room: Room;
  /** The number of letters of the longest symbol. */
  longest: number;
  /** The width of the largest profit, in px at the normal text size. */
  amountWidth: number;
  /** Measures the buttons of a row (see `useButtonsWidth`). */
  buttons: Ref<HTMLSpanElement>;
  buttonsWidth: number;
}

function columnsOf({
  t,
  desk,
  room,
  longest,
  amountWidth,
  buttons,
  buttonsWidth,
}: ColumnOptions): Column<MtPosition>[] {
  const isCompact = isCompactIn(room);
  const isTiny = room.width < TINY_WIDTH;
  const text = textSizeIn(room);
  /** True if side and volume don't fit beside the buttons. The user then can't see what a button would close. */
  const isBlind = room.width < 122 + buttonsWidth;
  const price = (id: "openPrice" | "currentPrice" | "sl" | "tp", key: string): Column<MtPosition> => ({
    id,
    header: t(key),
    align: "right",
    width: 70 * text,
    cell: (row) => formatPrice(row[id], priceDigits(row.symbol ?? "", row.connectionId)),
  });
  return [
    {
      id: "symbol",
      header: t("positions.symbol"),
      width: symbolWidth(longest) * text,
      cell: ({ symbol }) => (
        <Cut>
          <b>{symbol ?? "—"}</b>
        </Cut>
      ),
    },
    { id: "side", header: t("positions.side"), width: 42 * text, cell: ({ type }) => <Side type={type} /> },
    {
      id: "volume",
      header: isCompact ? "Lot" : t("positions.volume"),
      align: "right",
      width: isTiny ? 30 : 56 * text,
      cell: ({ volume }) => formatLots(volume),
    },
    price("openPrice", "positions.entry"),
    price("currentPrice", "positions.current"),
    {
      id: "profit",
      header: t("positions.pl"),
      align: "right",
      width: Math.max(isTiny ? 68 : 74, amountWidth) * text,
      cell: ({ profit }) => (profit === null ? "—" : <Profit value={profit} />),
    },
    price("sl", "positions.sl"),
    price("tp", "positions.tp"),
    {
      id: "actions",
      header: "",
      align: "right",
      width: buttonsWidth,
      fixed: true,
      cell: (row) => (
        <PositionActions ref={buttons} row={row} desk={desk} isCompact={isCompact} isTiny={isTiny} isBlind={isBlind} />
      ),
    },
  ];
}

const Side = ({ type }: { type: string | null }) => (
  <span className={classes(styles.side, gainClass(type === "buy"))}>{type?.toUpperCase() ?? "—"}</span>
);

const Profit = ({ value }: { value: number }) => <b className={gainClass(value >= 0)}>{formatProfit(value)}</b>;
