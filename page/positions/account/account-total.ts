import type { ConnectionAccountSummary } from "../../state/accounts/account-figures";
import { finiteOrNull } from "../../state/numbers";
import { toCents } from "../history/deals";

/** The id of the row that sums all accounts. */
export const TOTAL_ROW_ID = "__total__";

export function totalAccountSummary(
  summaries: readonly ConnectionAccountSummary[],
  label: string,
): ConnectionAccountSummary {
  const sum = (name: "balance" | "equity" | "margin" | "freeMargin" | "profit") => {
    const known = summaries.map((summary) => finiteOrNull(summary[name])).filter((value) => value !== null);
    return known.length > 0 ? toCents(known.reduce((total, value) => total + value, 0)) : null;
  };
  return {
    connectionId: TOTAL_ROW_ID,
    label,
    balance: sum("balance"),
    equity: sum("equity"),
    margin: sum("margin"),
    freeMargin: sum("freeMargin"),
    profit: sum("profit"),
    currency: commonCurrency(summaries),
  };
}

type WithCurrency = readonly Pick<ConnectionAccountSummary, "currency">[];

const currenciesOf = (summaries: WithCurrency) =>
  new Set(summaries.map(({ currency }) => currency).filter((currency) => Boolean(currency)));

/** Dollars and euros make no sum together. */
export const hasMixedCurrencies = (summaries: WithCurrency): boolean => currenciesOf(summaries).size > 1;

export function commonCurrency(summaries: WithCurrency): string | null {
  const [first = null, ...others] = currenciesOf(summaries);
  return others.length === 0 ? first : null;
}

/** Realised today and still open; null while the first isn't known. */
export const addRounded = (realised: number | null, open: number | null): number | null =>
  realised === null ? null : toCents(realised + (open ?? 0));
