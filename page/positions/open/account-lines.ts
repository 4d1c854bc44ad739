import { isCurrent } from "../../state/accounts/account-figures";
import type { MtPosition } from "../../state/accounts/mt-position";
import type { PositionsByAccount } from "../../state/accounts/mt-positions";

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

/** Accounts that have fallen silent, and for how long: what they hold now, nobody knows. */
export type SilentAccounts = ReadonlyMap<string, number | undefined>;

/** `isListed`: the account is still the user's. */
export function silentAccounts(
  told: PositionsByAccount,
  now: number,
  isListed: (id: string) => boolean,
): SilentAccounts {
  const silent = [...told].filter(([id, { rows, toldAt }]) => {
    if (isCurrent(toldAt, now)) return false;
    return rows.length > 0 || (toldAt !== undefined && isListed(id));
  });
  return new Map(silent.map(([id, { toldAt }]) => [id, toldAt === undefined ? undefined : now - toldAt]));
}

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

export type OpenProfit = Pick<MtPosition, "profit" | "currency">;

/** One sum for each currency: dollars and euros make no figure together. */
export function profitByCurrency(rows: readonly OpenProfit[]): ReadonlyMap<string | null, number> {
  const sums = new Map<string | null, number>();
  for (const { currency, profit } of rows) sums.set(currency, (sums.get(currency) ?? 0) + (profit ?? 0));
  return sums;
}
