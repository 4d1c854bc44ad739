import type { MtPosition } from "../../state/accounts/mt-position";
import type { SilentAccounts } from "../../state/accounts/silent-accounts";

/** The heading above the positions of one account. */
export interface AccountLine {
  account: string;
  name: string;
  currency: string | null;
  /** The age of the account's last list of positions, in ms. Null if the list is current, undefined without a list. */
  age: number | null | undefined;
  /** True if the account has no positions to list below its heading. */
  isEmpty: boolean;
}

export type PositionLine = MtPosition | AccountLine;

export const isAccountLine = (line: PositionLine): line is AccountLine => "account" in line;

/**
 * Returns the positions grouped by account, with a heading above each group. Without other accounts (`hasOthers`), the
 * positions get a heading only if their data is outdated. With others, even the positions of a single account need it:
 * their profits can be in another currency than the amounts in the ticket.
 */
export function linesByAccount(
  rows: readonly MtPosition[],
  silent: SilentAccounts,
  nameOf: (id: string) => string,
  hasOthers: boolean,
): readonly PositionLine[] {
  const accounts = new Set([...rows.map(({ connectionId }) => connectionId), ...silent.keys()]);
  if (accounts.size < 2 && !hasOthers && silent.size === 0) return rows;
  return [...accounts]
    .map((account) => ({ account, name: nameOf(account) }))
    .sort((a, b) => a.name.localeCompare(b.name) || a.account.localeCompare(b.account))
    .flatMap(({ account, name }): PositionLine[] => {
      const own = rows.filter(({ connectionId }) => connectionId === account);
      const age = silent.has(account) ? silent.get(account) : null;
      return [{ account, name, currency: own[0]?.currency ?? null, age, isEmpty: own.length === 0 }, ...own];
    });
}
