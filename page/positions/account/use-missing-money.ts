import { useAccountName } from "../../state/accounts/account-name";
import { ServerAccountsStore } from "../../state/accounts/accounts-known";
import { useConnections } from "../../state/accounts/broker-store";
import { useT } from "../../texts";
import type { AccountRow } from "./OldFigures";

/**
 * Returns the names of the user's accounts that are missing in `accounts`. If `isTotal` is true, also returns the names
 * of those parts of `accounts` whose value is unknown. A panel that shows a single account lists these parts itself. If
 * the server doesn't say which accounts the user has, the result also names "exchanges and other computers".
 */
export function useMissingMoney(accounts: readonly AccountRow[], isTotal: boolean): readonly string[] {
  const t = useT();
  const nameOf = useAccountName();
  const told = new Set(accounts.map(({ connectionId }) => connectionId));
  const withoutFigures = useConnections().filter(({ id, enabled }) => enabled !== false && !told.has(id));
  const server = ServerAccountsStore(({ known }) => known);
  const parts = (isTotal ? accounts : []).flatMap(({ connectionId, label, buckets }) => {
    const name = nameOf({ id: connectionId, broker: label });
    return buckets?.missing.map((part) => `${name} (${part})`) ?? [];
  });
  return [...withoutFigures.map(nameOf), ...parts, ...(server === "silent" ? [t("account.elsewhere")] : [])];
}
