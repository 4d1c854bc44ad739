import { Fragment } from "react";
import { Missing } from "../../controls/Missing";
import type { MtPosition } from "../../state/accounts/mt-position";
import { type PartialList, sumOf } from "../../state/partial-list";
import { classes, gainClass } from "../../ui";
import { formatProfit } from "../../ui/format";
import styles from "./ProfitSums.module.css";

type OpenProfit = Pick<MtPosition, "symbol" | "profit" | "currency">;

interface Props extends PartialList<OpenProfit> {
  /** The positions whose profit is outdated. A sum that includes such a profit is greyed out. */
  old?: readonly OpenProfit[];
}

/** Shows the total profit, with a separate sum for each currency, because dollars and euros can't be added. */
export function ProfitSums({ rows, missing, old = [] }: Props) {
  const sums = [...new Set(rows.map(({ currency }) => currency))].map((currency) => {
    const told = { rows: rows.filter((row) => row.currency === currency), missing: [] };
    return { currency, ...sumOf(told, (row) => row.profit, nameOf) };
  });
  return (
    <>
      {sums.map(({ currency, sum }, at) => (
        <Fragment key={currency}>
          {at > 0 && " · "}
          <b
            className={classes(
              styles.sum,
              sum !== null && gainClass(sum >= 0),
              old.some((row) => row.currency === currency) && styles.old,
            )}
          >
            {formatProfit(sum)}
          </b>
          {sums.length > 1 && ` ${currency ?? ""}`}
        </Fragment>
      ))}
      <Missing names={[...missing, ...sums.flatMap((sum) => sum.missing)]} />
    </>
  );
}

const nameOf = ({ symbol }: OpenProfit) => symbol ?? "?";
