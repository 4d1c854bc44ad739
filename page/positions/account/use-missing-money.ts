import { useAccountName } from "../../state/accounts/account-name";
import { ServerAccountsStore } from "../../state/accounts/accounts-known";
import { useConnections } from "../../state/accounts/broker-store";
import { useT } from "../../texts";
import type { AccountRow } from "./OldFigures";

/**
 * Returns the names of everything that is missing in the total of `accounts`: the user's other accounts, and parts of
 * an account whose value is unknown.
 */
export function useMissingMoney(accounts: readonly AccountRow[]): readonly string[] {
  const t = useT();
  const nameOf = useAccountName();
  const told = new Set(accounts.map(({ connectionId }) => connectionId));
  const withoutFigures = useConnections().filter(({ id, enabled }) => enabled !== false && !told.has(id));
  const server = ServerAccountsStore(({ known }) => known);
  const parts = accounts.flatMap(({ connectionId, label, buckets }) => {
    const name = nameOf({ id: connectionId, broker: label });
    return buckets?.missing.map((part) => `${name} (${part})`) ?? [];
  });
  return [...withoutFigures.map(nameOf), ...parts, ...(server === "silent" ? [t("account.elsewhere")] : [])];
}
