import { useBrokerSymbolLists } from "../../feeds/chart-data/broker-symbol-lists-store";
import { brokerSymbolStatus } from "../../feeds/chart-data/broker-symbols";
import { BrokerStore, useConnections } from "../../state/accounts/broker-store";
import type { Connection } from "../../state/types";

/** Returns the connections that are known to have the symbol. */
export function useViewSources(symbol: string): Connection[] {
  const lists = useBrokerSymbolLists();
  const symbolsByConnection = BrokerStore((state) => state.symbolsByConnection);
  return useConnections().filter(
    (connection) => brokerSymbolStatus(connection, symbol, lists, symbolsByConnection).status === "ja",
  );
}
