import { useEffect, useMemo } from "react";
import { BrokerStore } from "../state/accounts/broker-store";
import { BrokerSymbolListsStore, useBrokerSymbolLists } from "./chart-data/broker-symbol-lists-store";
import type { KnownAccounts } from "./price-account";

/** Of this moment; for a panel those that were chosen there, by `placeOf`. */
export function knownAccounts(place?: string): KnownAccounts {
  const { connections, activeBroker: active, symbolNameSet: activeNames, bindings } = BrokerStore.getState();
  return { connections, active, activeNames, bindings, place, lists: BrokerSymbolListsStore.getState().lists };
}

/** Sees to it that the accounts' lists are read, too. */
export function useKnownAccounts(place?: string): KnownAccounts {
  const connections = BrokerStore((state) => state.connections);
  const active = BrokerStore((state) => state.activeBroker);
  const activeNames = BrokerStore((state) => state.symbolNameSet);
  const bindings = BrokerStore((state) => state.bindings);
  // The exchanges' pairs are known with it.
  const symbolsByConnection = BrokerStore((state) => state.symbolsByConnection);
  const lists = useBrokerSymbolLists();
  useEffect(() => BrokerSymbolListsStore.getState().load(connections), [connections]);
  return useMemo(
    () => knownAccounts(place),
    [place, connections, active, activeNames, bindings, symbolsByConnection, lists],
  );
}
