import { TOTAL_ROW_ID } from "./account-total";

/** How long an account stays chosen after it has disappeared from the list. */
export const VANISHED_ACCOUNT_GRACE_MS = 10_000;

export interface AccountChoice {
  id: string;
  /** When the chosen account disappeared from the list, in ms by `steadyNow`. Null if the account is in the list. */
  vanishedAt: number | null;
}

export const ALL_ACCOUNTS: AccountChoice = { id: TOTAL_ROW_ID, vanishedAt: null };

export const isAccountGraceOver = (vanishedAt: number | null, now: number): boolean =>
  vanishedAt !== null && now - vanishedAt >= VANISHED_ACCOUNT_GRACE_MS;

/**
 * Returns which account to show after the list of accounts has changed. An account that has disappeared from the list
 * stays chosen for `VANISHED_ACCOUNT_GRACE_MS`. After that, all accounts are shown together, or only the first one if
 * the accounts have different currencies (`isMixed`). Returns the same object if nothing has changed.
 */
export function settleChoice(
  choice: AccountChoice,
  ids: readonly string[],
  isMixed: boolean,
  now: number,
): AccountChoice {
  const [first] = ids;
  if (choice.id === TOTAL_ROW_ID) return isMixed && first ? { id: first, vanishedAt: null } : choice;
  if (ids.includes(choice.id)) return choice.vanishedAt === null ? choice : { ...choice, vanishedAt: null };
  if (choice.vanishedAt === null) return { ...choice, vanishedAt: now };
  return isAccountGraceOver(choice.vanishedAt, now) ? settleChoice(ALL_ACCOUNTS, ids, isMixed, now) : choice;
}
