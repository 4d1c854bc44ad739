import { useMemo } from "react";
import { nameOfAccount } from "../../state/accounts/account-name";
import { useBrokerNames } from "../../state/accounts/broker-names-store";
import { useConnections } from "../../state/accounts/broker-store";
import type { JournalAccount } from "../../state/server/journal-routes";
import type { Option } from "../../ui";

/** Returns the names of all accounts. A connected account has the same name here as everywhere in the terminal. */
export function useJournalAccounts(journal: readonly JournalAccount[]): {
  nameOf(id: string): string;
  options: readonly Option<string>[];
} {
  const names = useBrokerNames();
  const connections = useConnections();
  return useMemo(() => {
    const labels = new Map(journal.map(({ id, name, label }) => [id, label ? `${name} · ${label}` : name]));
    const nameOf = (id: string) => nameOfAccount(id, labels.get(id) ?? id, names, connections);
    const connected = connections.filter(({ platform }) => platform !== "crypto").map(({ id }) => id);
    const ids = [...new Set([...labels.keys(), ...connected])];
    return { nameOf, options: ids.map((id) => ({ value: id, label: nameOf(id) })) };
  }, [journal, names, connections]);
}
