import { useMemo } from "react";
import { classes } from "./classes";
import styles from "./FittingTable.module.css";
import { fittingColumns, isCompactIn, textSizeIn, useRoom } from "./fitting-columns";
import { Table, type TableProps } from "./Table";

export interface FittingTableProps<R> extends TableProps<R> {
  /** The columns that can be missed first in a narrow place come first. */
  spared: readonly string[];
}

/** A table that never scrolls sideways: a narrow place gets smaller text, then fewer columns. */
export function FittingTable<R>({ columns, spared, className, ...table }: FittingTableProps<R>) {
  const [place, room] = useRoom();
  const shown = useMemo(() => {
    const text = textSizeIn(room);
    const sized = columns.map((column) => (column.fixed ? column : { ...column, width: (column.width ?? 80) * text }));
    return fittingColumns(sized, room.width, spared);
  }, [columns, spared, room]);
  return (
    <div ref={place} className={classes(!table.isInFlow && styles.filled)}>
      <Table
        {...table}
        columns={shown}
        isTight={isCompactIn(room)}
        hasSmallText={isCompactIn(room)}
        className={classes(styles.table, className)}
      />
    </div>
  );
}
