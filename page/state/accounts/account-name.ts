import { shallow } from "zustand/shallow";
import { createPersistedStore, repairEntries } from "../storage/create-store";
import { BrokerNamesStore, connectionDisplayName, useBrokerNames } from "./broker-names-store";
import { BrokerStore, useConnections } from "./broker-store";

export interface NamedAccount {
  id: string;
  broker?: string | null;
  label?: string | null;
}

/** What an account is called everywhere: the user's own name for it, else its broker and, where that says more, its label. */
export function accountName({ id, broker, label }: NamedAccount, names: Record<string, string>): string {
  const own = connectionDisplayName(names, id, "");
  if (own) return own;
  if (!broker || !label) return broker || label || id;
  if (contains(label, broker)) return label;
  return contains(broker, label) ? broker : `${broker} · ${label}`;
}

const contains = (text: string, part: string) => text.toLowerCase().includes(part.trim().toLowerCase());

/** Its name, and its id where another one in the list is called the same: orders go to whom they name. */
function nameAmong(accounts: readonly NamedAccount[], account: NamedAccount, names: Record<string, string>): string {
  const name = accountName(account, names);
  const isShared = accounts.some((other) => other.id !== account.id && accountName(other, names) === name);
  return isShared ? `${name} · ${account.id}` : name;
}

/** Server and bridge know an account by different words: the listed one's count. Changes when the user renames it. */
export function useAccountName(): (account: NamedAccount) => string {
  const names = useBrokerNames();
  const accounts = useConnections();
  return (account) => nameAmong(accounts, accounts.find(({ id }) => id === account.id) ?? account, names);
}

/** For narrow places: without the broker, where the rest tells the account from all others. */
export function useShortAccountName(): (account: NamedAccount) => string {
  const names = useBrokerNames();
  const accounts = useConnections();
  const nameOf = useAccountName();
  const short = ({ broker, ...account }: NamedAccount) => accountName(account, names) || broker || account.id;
  return (account) => {
    const name = short(account);
    return accounts.some((other) => other.id !== account.id && short(other) === name) ? nameOf(account) : name;
  };
}

/** By id, as they were listed last: a page that has just begun tells of orders before it knows the accounts. */
const LastNamesStore = createPersistedStore<{ names: Record<string, string> }>(
  {
    key: "terminal.user-mark.account-names",
    merge: (stored) => ({
      names: repairEntries(stored, "names", (name) => (typeof name === "string" ? name : undefined)),
    }),
  },
  () => ({ names: {} }),
);

BrokerStore.subscribe(({ connections }, last) => {
  if (connections === last.connections) return;
  const known = LastNamesStore.getState().names;
  const names = { ...known };
  for (const account of connections) names[account.id] = nameAmong(connections, account, {});
  if (!shallow(known, names)) LastNamesStore.setState({ names });
});

/** For places that know an account by its id alone; `fallback` while it was never listed. */
export function nameOfAccount(
  id: string | null | undefined,
  fallback: string,
  names = BrokerNamesStore.getState().names,
  accounts: readonly NamedAccount[] = BrokerStore.getState().connections,
): string {
  const listed = accounts.find((account) => account.id === id);
  if (listed) return nameAmong(accounts, listed, names);
  return connectionDisplayName(names, id, connectionDisplayName(LastNamesStore.getState().names, id, fallback));
}

export function useNameOfAccount(id: string | null | undefined, fallback: string): string {
  return nameOfAccount(id, fallback, useBrokerNames(), useConnections());
}
