import { useEffect, useRef, useState } from "react";
import type { ConnectionAccountSummary } from "../../state/accounts/account-figures";
import { steadyNow } from "../../state/when";
import { ALL_ACCOUNTS, settleChoice, VANISHED_ACCOUNT_GRACE_MS } from "./account-choice";

/** The account that the panel shows. `account` is null if the panel shows all accounts together. */
export interface ShownAccount<A> {
  account: A | null;
  /** True if the account has disappeared from the list. It is still shown for a while, because it may come back. */
  hasVanished: boolean;
  choose(id: string): void;
}

export function useShownAccount<A extends ConnectionAccountSummary>(
  accounts: readonly A[],
  isMixed: boolean,
): ShownAccount<A> {
  const [choice, setChoice] = useState(ALL_ACCOUNTS);
  const [, look] = useState(0);
  const last = useRef<A | null>(null);
  const ids = accounts.map(({ connectionId }) => connectionId);
  const settled = settleChoice(choice, ids, isMixed, steadyNow());
  if (settled !== choice) setChoice(settled);
  const { id, vanishedAt } = settled;
  const named = accounts.find(({ connectionId }) => connectionId === id);
  if (named) last.current = named;
  else if (vanishedAt === null) last.current = null;

  useEffect(() => {
    if (vanishedAt === null) return;
    const timer = setTimeout(
      () => look((count) => count + 1),
      VANISHED_ACCOUNT_GRACE_MS - (steadyNow() - vanishedAt) + 50,
    );
    return () => clearTimeout(timer);
  }, [vanishedAt]);
  return {
    account: last.current,
    hasVanished: vanishedAt !== null,
    choose: (next) => setChoice({ id: next, vanishedAt: null }),
  };
}
