import { loadSymbols } from "../../state/accounts/broker-reads-symbols";
import { createStore } from "../../state/storage/create-store";
import type { Connection } from "../../state/types";
import type { BrokerSymbolList } from "./broker-symbols";

export const SYMBOL_LIST_MAX_ATTEMPTS = 3;
export const SYMBOL_LIST_RETRY_MS = 1000;

interface BrokerSymbolListsState {
  /** In the order of the connections. */
  lists: readonly BrokerSymbolList[];
  /** The connections whose list is complete. */
  loadedKey: string;
  /** The set of connections that is being loaded for. */
  loadingKey: string;
  loading: boolean;
  /** Loads begun per connection, for the set that `attemptKey` names. */
  attempts: Readonly<Record<string, number>>;
  attemptKey: string;
  /** Loads what is missing of the lists of the connected MetaTrader accounts. */
  load(connections: readonly Connection[]): void;
}

const EMPTY: Omit<BrokerSymbolListsState, "load"> = {
  lists: [],
  loadedKey: "",
  loadingKey: "",
  loading: false,
  attempts: {},
  attemptKey: "",
};

const keyOf = (ids: Iterable<string>) => [...ids].sort().join(",");
const idsIn = (key: string) => new Set(key.split(",").filter(Boolean));

export const BrokerSymbolListsStore = createStore<BrokerSymbolListsState>((set, get) => {
  const load = (connections: readonly Connection[]): void => {
    const accounts = connections.filter(({ state, platform }) => state === "connected" && platform !== "crypto");
    const key = keyOf(accounts.map(({ id }) => id));
    if (key === "") {
      const { lists, loadedKey, loadingKey, loading } = get();
      if (lists.length > 0 || loadedKey || loadingKey || loading) set(EMPTY);
      return;
    }
    if (get().attemptKey !== key) set({ attempts: {}, attemptKey: key });
    const { loadedKey, loadingKey, loading, attempts } = get();
    if (key === loadedKey) {
      if (loadingKey || loading) set({ loadingKey: "", loading: false });
      return;
    }
    if (key === loadingKey) return;
    const loaded = idsIn(loadedKey);
    const hasAttempts = ({ id }: Connection) => (get().attempts[id] ?? 0) < SYMBOL_LIST_MAX_ATTEMPTS;
    const picked = accounts.filter((account) => !loaded.has(account.id) && hasAttempts(account));
    if (picked.length === 0) return;
    const counted = picked.map(({ id }) => [id, (attempts[id] ?? 0) + 1]);
    set({ attempts: { ...attempts, ...Object.fromEntries(counted) }, loading: true, loadingKey: key });

    void Promise.all(picked.map(loadList)).then((answers) => {
      if (get().loadingKey !== key) return;
      set({ ...joined(accounts, answers, get()), loadingKey: "", loading: false });
      if (!answers.some(({ complete }, at) => !complete && hasAttempts(picked[at] as Connection))) return;
      setTimeout(() => {
        const now = get();
        if (now.attemptKey === key && !now.loading && now.loadedKey !== key) load(connections);
      }, SYMBOL_LIST_RETRY_MS);
    });
  };
  return { ...EMPTY, load };
});

export const useBrokerSymbolLists = () => BrokerSymbolListsStore((state) => state.lists);

async function loadList({ id, broker, platform, state }: Connection): Promise<BrokerSymbolList> {
  const list = { connectionId: id, broker, platform, state };
  try {
    const { symbols, truncated, error } = await loadSymbols(id);
    const names = symbols.map(({ name }) => name);
    return { ...list, names, complete: !error && !truncated && names.length > 0 };
  } catch {
    return { ...list, names: [], complete: false };
  }
}

/** The stored lists with the answers laid over them; a failed reload leaves the names that were known. */
function joined(
  accounts: readonly Connection[],
  answers: readonly BrokerSymbolList[],
  { lists, loadedKey }: BrokerSymbolListsState,
): Pick<BrokerSymbolListsState, "lists" | "loadedKey"> {
  const stored = new Map(lists.map((list) => [list.connectionId, list]));
  const loaded = idsIn(loadedKey);
  for (const answer of answers) {
    const id = answer.connectionId;
    if (answer.complete) loaded.add(id);
    else loaded.delete(id);
    if (answer.names.length > 0 || !stored.has(id)) stored.set(id, answer);
  }
  const ids = accounts.map(({ id }) => id);
  return {
    lists: ids.flatMap((id) => stored.get(id) ?? []),
    loadedKey: keyOf(ids.filter((id) => loaded.has(id))),
  };
}
