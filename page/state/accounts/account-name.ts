import { shallow } from "zustand/shallow";
import { createPersistedStore, repairEntries } from "../storage/create-store";
import { BrokerNamesStore, connectionDisplayName, useBrokerNames } from "./broker-names-store";
import { BrokerStore, useConnections } from "./broker-store";

export interface NamedAccount {
  id: string;
  broker?: string | null;
  label?: string | null;
}

/**
 * Returns the name that the user gave the account. Default: the broker and the label, or only one of them if it
 * contains the other.
 */
export function accountName({ id, broker, label }: NamedAccount, names: Record<string, string>): string {
  const own = connectionDisplayName(names, id, "");
  if (own) return own;
  if (!broker || !label) return broker || label || id;
  if (contains(label, broker)) return label;
  return contains(broker, label) ? broker : `${broker} · ${label}`;
}

const contains = (text: string, part: string) => text.toLowerCase().includes(part.trim().toLowerCase());

/** Returns the account's name. If another account has the same name, adds the id, so that users can tell them apart. */
function nameAmong(accounts: readonly NamedAccount[], account: NamedAccount, names: Record<string, string>): string {
  const name = accountName(account, names);
  const isShared = accounts.some((other) => other.id !== account.id && accountName(other, names) === name);
  return isShared ? `${name} · ${account.id}` : name;
}

/**
 * Returns a function that returns an account's name. The function looks up the account's broker and label by its id,
 * and uses those of the argument only for an unknown account. So an account has the same name everywhere, even if the
 * server and the bridge program describe it differently.
 */
export function useAccountName(): (account: NamedAccount) => string {
  const names = useBrokerNames();
  const accounts = useConnections();
  return (account) => nameAmong(accounts, accounts.find(({ id }) => id === account.id) ?? account, names);
}

/**
 * Returns a function that returns an account's short name: without the broker, unless two accounts would then have the
 * same name. If they have the same broker, too, the short name is the id, because the end of a long name is cut off.
 */
export function useShortAccountName(): (account: NamedAccount) => string {
  const names = useBrokerNames();
  const accounts = useConnections();
  const full = (account: NamedAccount) => accountName(account, names);
  const short = ({ broker, ...account }: NamedAccount) => full(account) || broker || account.id;
  return (account) => {
    const isUnique = (name: typeof full) =>
      !accounts.some((other) => other.id !== account.id && name(other) === name(account));
    return [short, full].find(isUnique)?.(account) ?? account.id;
  };
}

/** The last known names by connection id. After a reload, messages about orders need them before the accounts load. */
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

/** Returns the name of an account of which only the id is known. Returns `fallback` if the account was never listed. */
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
