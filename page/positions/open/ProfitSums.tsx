import { Fragment } from "react";
import { classes } from "../../ui";
import { formatPositionNumber } from "../../ui/format";
import { type OpenProfit, profitByCurrency } from "./account-lines";
import styles from "./ProfitSums.module.css";

interface Props {
  rows: readonly OpenProfit[];
  /** Those of them that nobody confirms any more: no sum with one in it is that of now. */
  old?: readonly OpenProfit[];
}

/** What open positions are worth together. */
export function ProfitSums({ rows, old = [] }: Props) {
  const sums = [...profitByCurrency(rows)];
  return sums.map(([currency, total], at) => (
    <Fragment key={currency}>
      {at > 0 && " · "}
      <b
        className={classes(
          styles.sum,
          total >= 0 ? styles.gain : styles.loss,
          old.some((row) => row.currency === currency) && styles.old,
        )}
      >
        {total >= 0 && "+"}
        {formatPositionNumber(total)}
      </b>
      {sums.length > 1 && ` ${currency ?? ""}`}
    </Fragment>
  ));
}
