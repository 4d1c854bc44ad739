import { Fragment } from "react";
import { Missing } from "../../controls/Missing";
import type { MtPosition } from "../../state/accounts/mt-position";
import { type PartialList, sumOf } from "../../state/partial-list";
import { classes, gainClass } from "../../ui";
import { formatProfit } from "../../ui/format";
import styles from "./ProfitSums.module.css";

type OpenProfit = Pick<MtPosition, "connectionId" | "symbol" | "profit" | "currency">;

interface Props extends PartialList<OpenProfit> {
  /** The positions whose profit is outdated. A sum that includes such a profit is greyed out. */
  old?: readonly OpenProfit[];
}

/** Shows the total profit, with a separate sum for each currency, because dollars and euros can't be added. */
export function ProfitSums({ rows, missing, old = [] }: Props) {
  const sums = [...new Set(rows.map(groupOf))].map((group) => {
    const told = { rows: rows.filter((row) => groupOf(row) === group), missing: [] };
    return { group, currency: told.rows[0]?.currency, ...sumOf(told, (row) => row.profit, nameOf) };
  });
  return (
    <>
      {sums.map(({ group, currency, sum }, at) => (
        <Fragment key={group}>
          {at > 0 && " · "}
          <b
            className={classes(
              styles.sum,
              sum !== null && gainClass(sum >= 0),
              old.some((row) => groupOf(row) === group) && styles.old,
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

/**
 * Returns the same text for positions whose profits can be added up. An account's currency is unknown until the server
 * has answered, so until then, each account has its own sum.
 */
const groupOf = ({ currency, connectionId }: OpenProfit) => currency ?? connectionId;

const nameOf = ({ symbol }: OpenProfit) => symbol ?? "?";
