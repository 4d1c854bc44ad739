import { useMemo } from "react";
import { useActiveBroker } from "../../state/accounts/broker-store";
import { type ResolvedOrderflowSource, resolveOrderflowSource } from "./orderflow-source";
import { OrderflowStore } from "./orderflow-store";

/** The feed of an order-flow panel: of the exchange that the user picked, or else of the one that he trades at. */
export function useOrderFlowSource(symbol: string): {
  resolved: ResolvedOrderflowSource | null;
  activeExchange: string | null;
} {
  const broker = useActiveBroker();
  const activeExchange = broker?.platform === "crypto" ? broker.id : null;
  const { marketType, sourceOverride } = OrderflowStore();
  const resolved = useMemo(
    () => resolveOrderflowSource(sourceOverride ?? activeExchange, marketType, symbol),
    [sourceOverride, activeExchange, marketType, symbol],
  );
  return { resolved, activeExchange };
}
