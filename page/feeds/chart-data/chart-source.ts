import { resolveSymbolRoute, type SymbolRoute } from "../../state/trade-route/symbol-route";
import { isTradeableOn } from "../../state/trade-route/tradability";
import { connectionTradeTarget } from "../../state/trade-route/trade-target";
import type { Connection, SymbolBinding } from "../../state/types";
import { type BrokerSymbolList, brokerSymbolStatus, findBrokerSymbolMatch, matchBrokerSymbol } from "./broker-symbols";
import type { ChartSourceState } from "./types";

export interface ChartSourceInputs {
  symbol: string;
  connections: readonly Connection[];
  activeBroker: Connection | null;
  /** The symbols of the active account, in upper case. */
  symbolNameSet: ReadonlySet<string>;
  /** The account that the user chose for the symbol. */
  binding: SymbolBinding | null;
  symbolsByConnection: Readonly<Record<string, ReadonlySet<string>>>;
  lists: readonly BrokerSymbolList[];
  /** The connection that the user chose for this panel. */
  overrideId: string | null;
  tradeHere: boolean;
}

export interface ChartSourceDecision extends ChartSourceState {
  /** True if the chosen connection certainly doesn't have the symbol, so the choice must be removed. */
  overrideLacksSymbol: boolean;
}

export function resolveChartSource(inputs: ChartSourceInputs): ChartSourceDecision {
  const { symbol, connections, activeBroker, symbolNameSet, binding, symbolsByConnection, lists, overrideId } = inputs;
  const find = (id: string | null | undefined) => connections.find((connection) => connection.id === id);
  const statusOn = (id: string | null | undefined) => {
    const connection = find(id);
    return connection ? brokerSymbolStatus(connection, symbol, lists, symbolsByConnection).status : "unbekannt";
  };

  const overrideStatus = statusOn(overrideId);
  const override = overrideStatus === "ja" ? find(overrideId) : undefined;
  const boundTo = binding && statusOn(binding.connectionId) === "ja" ? binding : null;
  const activeHasSymbol = symbolNameSet.has(symbol.toUpperCase());
  let chartSource = override
    ? routeOf(override)
    : resolveSymbolRoute(boundTo, activeBroker, activeHasSymbol, connections);

  let viewSymbol = symbol;
  if (chartSource.kind === "broker") {
    const list = lists.find(({ connectionId }) => connectionId === chartSource.connectionId);
    viewSymbol = (list && matchBrokerSymbol(symbol, list)) ?? symbol;
  } else if (chartSource.kind === "market") {
    // The list of an account's symbols is kept when the account disconnects, so check the connection, too.
    const connected = lists.filter((list) => find(list.connectionId)?.state === "connected");
    const match = findBrokerSymbolMatch(symbol, connected, activeBroker?.id);
    if (match) {
      const { connectionId, broker, platform } = match;
      chartSource = { kind: "broker", connectionId, broker, platform };
      viewSymbol = match.brokerSymbol;
    }
  }

  // If the chart had to fall back to another account than the chosen one, it must not send orders there.
  const isFallback = (overrideId !== null && !override) || (binding !== null && !boundTo);
  const source = find(chartSource.connectionId);
  const tradesSymbol = !isFallback && !!source && isTradeableOn(source, symbol, symbolsByConnection) === "ja";
  const targetWhen = (enabled: boolean) =>
    tradesSymbol ? connectionTradeTarget(enabled, chartSource.connectionId, connections) : null;
  return {
    chartSource,
    viewSymbol,
    brokerBinding: bindingOf(chartSource),
    viewConnectionId: chartSource.connectionId,
    isReconnecting: false,
    hasOverride: override !== undefined,
    tradeHere: inputs.tradeHere,
    tradeTarget: targetWhen(inputs.tradeHere),
    viewSourceTradeable: targetWhen(true) !== null,
    marketFallbackBlocked: isMarketFallbackBlocked(chartSource.kind, connections),
    overrideLacksSymbol: overrideStatus === "nein",
  };
}

/**
 * Returns true if accounts are connected, but the chart has found none that has the symbol. The chart must then stay
 * empty, because the prices of another market would differ from the accounts' prices.
 */
export function isMarketFallbackBlocked(kind: SymbolRoute["kind"], connections: readonly Connection[]): boolean {
  return kind === "market" && connections.some(({ state }) => state === "connected");
}

function routeOf({ id, broker, platform }: Connection): SymbolRoute {
  return { kind: platform === "crypto" ? "crypto" : "broker", connectionId: id, broker, platform };
}

function bindingOf({ connectionId, broker, platform }: SymbolRoute): SymbolBinding | null {
  return connectionId && broker && platform ? { connectionId, broker, platform } : null;
}
