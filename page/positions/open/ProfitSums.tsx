import { Fragment } from "react";
import { Missing } from "../../controls/Missing";
import type { MtPosition } from "../../state/accounts/mt-position";
import { sumOf, type Told } from "../../state/told";
import { classes, gainColour } from "../../ui";
import { formatProfit } from "../../ui/format";
import styles from "./ProfitSums.module.css";

type OpenProfit = Pick<MtPosition, "symbol" | "profit" | "currency">;

interface Props extends Told<OpenProfit> {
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
              sum !== null && gainColour(sum >= 0),
              old.some((row) => row.currency === currency) && styles.old,
            )}
          >
            {formatProfit(sum)}
          </b>
          {sums.length > 1 && ` ${currency ?? ""}`}
        </Fragment>
      ))}
      <Missing of={[...missing, ...sums.flatMap((sum) => sum.missing)]} />
    </>
  );
}

const nameOf = ({ symbol }: OpenProfit) => symbol ?? "?";
