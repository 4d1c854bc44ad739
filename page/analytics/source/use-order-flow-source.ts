import { useMemo } from "react";
import { useActiveBroker, useConnections } from "../../state/accounts/broker-store";
import type { Connection } from "../../state/types";
import {
  normalizeOrderflowExchange,
  ORDER_FLOW_EXCHANGES,
  type ResolvedOrderflowSource,
  resolveOrderflowSource,
} from "./orderflow-source";
import { OrderflowStore } from "./orderflow-store";

/** Returns the feed of an order-flow panel: of the exchange chosen in the toolbar, or of the user's own exchange. */
export function useOrderFlowSource(symbol: string): ResolvedOrderflowSource | null {
  const broker = useActiveBroker();
  const connections = useConnections();
  const exchange = broker?.platform === "crypto" ? broker.id : connectedExchange(connections);
  const { marketType, sourceOverride } = OrderflowStore();
  return useMemo(
    () => resolveOrderflowSource(sourceOverride ?? exchange, marketType, symbol),
    [sourceOverride, exchange, marketType, symbol],
  );
}

/**
 * Returns the id of a connected exchange. Prefers exchanges whose order-flow data the terminal can show, always in the
 * same order, because the order of `connections` can change.
 */
function connectedExchange(connections: readonly Connection[]): string | null {
  const ids = connections.filter(({ platform }) => platform === "crypto").map(({ id }) => id);
  const withFeed = ORDER_FLOW_EXCHANGES.find((exchange) =>
    ids.some((id) => normalizeOrderflowExchange(id) === exchange),
  );
  return withFeed ?? ids[0] ?? null;
}
