import { useEffect, useMemo } from "react";
import { BrokerStore } from "../../state/accounts/broker-store";
import { loadSymbols } from "../../state/accounts/symbols/symbol-lists";
import { bindingOf } from "../../state/trade-route/symbol-route";
import { TradeSourceStore, useTradeHere, useViewSourceOverride } from "../../state/trade-route/trade-source-store";
import { atOnce } from "../../state/turns";
import { usePlace } from "../../state/workspace/panel-links";
import { BrokerSymbolListsStore, useBrokerSymbolLists } from "./broker-symbol-lists-store";
import { resolveChartSource } from "./chart-source";
import type { ChartSourceState } from "./types";
import { useSteadySource } from "./use-steady-source";

/** Decides where a panel's candles and prices come from, and whether its orders go to the same account. */
export function useChartSource(panelId: string, symbol: string): ChartSourceState {
  const connections = BrokerStore((state) => state.connections);
  const activeBroker = BrokerStore((state) => state.activeBroker);
  const symbolNameSet = BrokerStore((state) => state.symbolNameSet);
  const symbolsByConnection = BrokerStore((state) => state.symbolsByConnection);
  const bindings = BrokerStore((state) => state.bindings);
  const place = usePlace(panelId);
  const lists = useBrokerSymbolLists();
  const overrideId = useViewSourceOverride(panelId) ?? null;
  const tradeHere = useTradeHere(panelId);

  useEffect(() => BrokerSymbolListsStore.getState().load(connections), [connections]);

  const binding = useMemo(
    () => bindingOf(symbol, { bindings, connections, place }) ?? null,
    [symbol, bindings, connections, place],
  );
  const named = connections.find(({ id }) => id === (overrideId ?? binding?.connectionId));
  const namedId = named?.state === "connected" ? named.id : null;
  useEffect(() => {
    if (namedId !== null) void atOnce(loadSymbols(namedId));
  }, [namedId]);

  const decision = useMemo(
    () =>
      resolveChartSource({
        symbol,
        connections,
        activeBroker,
        symbolNameSet,
        binding,
        symbolsByConnection,
        lists,
        overrideId,
        tradeHere,
      }),
    [symbol, connections, activeBroker, symbolNameSet, binding, symbolsByConnection, lists, overrideId, tradeHere],
  );

  const { overrideLacksSymbol } = decision;
  useEffect(() => {
    if (!overrideLacksSymbol) return;
    const { setViewSourceOverride, setTradeHere } = TradeSourceStore.getState();
    setViewSourceOverride(panelId, null);
    setTradeHere(panelId, false);
  }, [overrideLacksSymbol, panelId]);
  return useSteadySource(decision, JSON.stringify([symbol, overrideId]), connections, lists);
}
