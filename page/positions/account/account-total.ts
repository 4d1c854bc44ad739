import type { ConnectionAccountSummary } from "../../state/accounts/account-figures";

/** The id of the entry that stands for the sum of all accounts. */
export const TOTAL_ROW_ID = "__total__";

type WithCurrency = readonly Pick<ConnectionAccountSummary, "currency">[];

const currenciesOf = (summaries: WithCurrency) =>
  new Set(summaries.map(({ currency }) => currency).filter((currency) => Boolean(currency)));

/** Returns true if the accounts have different currencies, so that their money can't be added up. */
export const hasMixedCurrencies = (summaries: WithCurrency): boolean => currenciesOf(summaries).size > 1;

export function commonCurrency(summaries: WithCurrency): string | null {
  const [first = null, ...others] = currenciesOf(summaries);
  return others.length === 0 ? first : null;
}
