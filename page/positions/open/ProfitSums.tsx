import { Fragment } from "react";
import { classes } from "../../ui";
import { formatPositionNumber } from "../../ui/format";
import { type OpenProfit, profitByCurrency } from "./account-lines";
import styles from "./ProfitSums.module.css";

/** What open positions are worth together. */
export function ProfitSums({ rows }: { rows: readonly OpenProfit[] }) {
  const sums = [...profitByCurrency(rows)];
  return sums.map(([currency, total], at) => (
    <Fragment key={currency}>
      {at > 0 && " · "}
      <b className={classes(styles.sum, total >= 0 ? styles.gain : styles.loss)}>
        {total >= 0 && "+"}
        {formatPositionNumber(total)}
      </b>
      {sums.length > 1 && ` ${currency ?? ""}`}
    </Fragment>
  ));
}
