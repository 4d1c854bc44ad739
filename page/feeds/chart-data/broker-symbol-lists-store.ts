import { isCompleteList, loadSymbolsInTurn, SymbolListsStore } from "../../state/accounts/symbols/symbol-lists";
import { createStore } from "../../state/storage/create-store";
import type { Connection } from "../../state/types";
import type { BrokerSymbolList } from "./broker-symbols";

interface BrokerSymbolListsState {
  /** The lists in the order of the connections. Lists that are still loading are missing. */
  lists: readonly BrokerSymbolList[];
  /** True while the list of at least one account is loading. */
  loading: boolean;
  /** Loads the lists of the connected MetaTrader accounts. */
  load(connections: readonly Connection[]): void;
}

/** The symbol lists of all connected MetaTrader accounts. */
export const BrokerSymbolListsStore = createStore<BrokerSymbolListsState>((set) => {
  let followed: readonly Connection[] | null = null;
  let accounts: readonly Connection[] = [];
  const show = () => {
    const known = SymbolListsStore.getState().lists;
    const lists = accounts.flatMap(({ id, broker, platform, state }): BrokerSymbolList[] => {
      const list = known.get(id);
      if (!list) return [];
      const { symbols } = list;
      return [{ connectionId: id, broker, platform, state, symbols, complete: isCompleteList(list) }];
    });
    set({ lists, loading: lists.length < accounts.length });
  };
  SymbolListsStore.subscribe(show);
  return {
    lists: [],
    loading: false,
    load: (connections) => {
      // Every chart passes the same connections, so do nothing if they are already known.
      if (connections === followed) return;
      followed = connections;
      accounts = connections.filter(({ state, platform }) => state === "connected" && platform !== "crypto");
      for (const { id } of accounts) void loadSymbolsInTurn(id);
      show();
    },
  };
});

export const useBrokerSymbolLists = () => BrokerSymbolListsStore((state) => state.lists);
