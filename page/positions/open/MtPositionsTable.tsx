import { useMemo } from "react";
import { type MtPosition, ticketKey } from "../../state/accounts/mt-position";
import { type Lookup, useT } from "../../texts";
import { type Column, classes, Table } from "../../ui";
import { fittingColumns, useScaledWidth } from "./fitting-columns";
import styles from "./MtPositionsTable.module.css";
import { useMovedRows } from "./moved-rows";
import { PositionActions } from "./PositionActions";
import type { PositionDesk } from "./position-desk";
import { formatPositionNumber } from "./position-rules";

interface MtPositionsTableProps {
  rows: readonly MtPosition[];
  desk: PositionDesk;
}

export function MtPositionsTable({ rows, desk }: MtPositionsTableProps) {
  const t = useT();
  const [place, width] = useScaledWidth();
  const moved = useMovedRows(rows.map(rowKey));
  const columns = useMemo(() => fittingColumns(columnsOf(t, desk, moved, width), width), [t, desk, moved, width]);
  return (
    <div ref={place} className={styles.place}>
      <Table label={t("positions.pl")} className={styles.table} columns={columns} rows={rows} rowKey={rowKey} />
    </div>
  );
}

/** From here on the close button has room for its word. */
const ROOMY_WIDTH = 640;
/** Below this, the lots have room for themselves and not for their heading. */
const TINY_WIDTH = 310;

const rowKey = (row: MtPosition) =>
  // Rows without a ticket can't be told apart by anything but what they are.
  ticketKey(row.connectionId, row.ticket ?? `${row.symbol} ${row.type} ${row.openTime} ${row.openPrice}`);

function columnsOf(t: Lookup, desk: PositionDesk, moved: ReadonlySet<string>, room: number): Column<MtPosition>[] {
  const isCompact = room < ROOMY_WIDTH;
  const price = (id: "openPrice" | "currentPrice" | "sl" | "tp", key: string): Column<MtPosition> => ({
    id,
    header: t(key),
    align: "right",
    width: 61,
    cell: (row) => numberOrDash(row[id], shownDecimals(row.symbol)),
  });
  return [
    { id: "symbol", header: t("positions.symbol"), width: 62, cell: ({ symbol }) => <b>{symbol ?? "—"}</b> },
    { id: "side", header: t("positions.side"), width: 36, cell: ({ type }) => <Side type={type} /> },
    {
      id: "volume",
      header: t("positions.volume"),
      align: "right",
      width: room < TINY_WIDTH ? 38 : 48,
      cell: ({ volume }) => numberOrDash(volume, 2),
    },
    price("openPrice", "positions.entry"),
    price("currentPrice", "positions.current"),
    {
      id: "profit",
      header: t("positions.pl"),
      align: "right",
      width: 58,
      cell: ({ profit }) => <Profit value={profit ?? 0} />,
    },
    price("sl", "positions.sl"),
    price("tp", "positions.tp"),
    {
      id: "actions",
      header: "",
      align: "right",
      width: isCompact ? 102 : 184,
      fixed: true,
      cell: (row) => <PositionActions row={row} desk={desk} hasMoved={moved.has(rowKey(row))} isCompact={isCompact} />,
    },
  ];
}

const shownDecimals = (symbol: string | null) => (symbol === "EURUSD" || symbol === "GBPUSD" ? 5 : 2);

const numberOrDash = (value: number | null, decimals: number) =>
  typeof value === "number" ? formatPositionNumber(value, decimals) : "—";

const Side = ({ type }: { type: string | null }) => (
  <span className={classes(styles.side, type === "buy" ? styles.gain : styles.loss)}>{type?.toUpperCase() ?? "—"}</span>
);

const Profit = ({ value }: { value: number }) => (
  <b className={value >= 0 ? styles.gain : styles.loss}>
    {value >= 0 && "+"}
    {formatPositionNumber(value)}
  </b>
);
