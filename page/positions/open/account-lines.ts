import type { MtPosition } from "../../state/accounts/mt-position";
import type { SilentAccounts } from "../../state/accounts/silent-accounts";

/** Stands above the positions of one account. */
export interface AccountLine {
  account: string;
  name: string;
  currency: string | null;
  /** Since the account itself last listed its positions; null while that is as good as now, undefined when it never did. */
  age: number | null | undefined;
  /** No position of it is known. */
  isEmpty: boolean;
}

export type PositionLine = MtPosition | AccountLine;

export const isAccountLine = (line: PositionLine): line is AccountLine => "account" in line;

/**
 * The positions, named by account as soon as two could be mistaken for each other or one has fallen silent.
 * `hasOthers`: more accounts follow below them.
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
