import { useMemo } from "react";
import { classes } from "./classes";
import styles from "./FittingTable.module.css";
import { fittingColumns, isCompactIn, textSizeIn, useRoom } from "./fitting-columns";
import { Table, type TableProps } from "./Table";

export interface FittingTableProps<R> extends TableProps<R> {
  /** The ids of the columns to hide if there isn't enough space, the least important column first. */
  hiddenFirst: readonly string[];
}

/** A table that avoids horizontal scrolling: if space is short, the text gets smaller, and then columns are hidden. */
export function FittingTable<R>({ columns, hiddenFirst, className, ...table }: FittingTableProps<R>) {
  const [place, room] = useRoom();
  const shown = useMemo(() => {
    const text = textSizeIn(room);
    const sized = columns.map((column) => (column.fixed ? column : { ...column, width: (column.width ?? 80) * text }));
    return fittingColumns(sized, room.width, hiddenFirst);
  }, [columns, hiddenFirst, room]);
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
