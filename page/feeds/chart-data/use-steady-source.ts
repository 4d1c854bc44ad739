import { useMemo, useRef } from "react";
import type { Connection } from "../../state/types";
import { useLasting } from "../../state/use-lasting";
import type { BrokerSymbolList } from "./broker-symbols";
import type { ChartSourceState } from "./types";

/** How long a chart waits for its disconnected account before it shows the prices of another account. */
const PATIENCE_MS = 30_000;

/**
 * Returns `decision`, unless the chart's account is disconnected. In this case, keeps the account for `PATIENCE_MS`, so
 * that an interruption of some seconds doesn't make the chart load another broker's bars and lose its view. If no other
 * account has the symbol, keeps the account until it is connected again. `choice` identifies the source that the user
 * has chosen. When `choice` changes, the disconnected account isn't kept.
 */
export function useSteadySource(
  decision: ChartSourceState,
  choice: string,
  connections: readonly Connection[],
  lists: readonly BrokerSymbolList[],
): ChartSourceState {
  const shown = useRef<{ choice: string; source: ChartSourceState } | null>(null);
  const before = shown.current?.choice === choice ? shown.current.source : null;
  const account = connections.find(({ id }) => id === before?.viewConnectionId);
  const isAway = account !== undefined && !isBack(account, lists);
  const isOverdue = useLasting(PATIENCE_MS, isAway);
  const kept = isAway && (!isOverdue || decision.chartSource.kind === "market") ? before : null;
  const decided = connections.find(({ id }) => id === decision.viewConnectionId);
  if (!kept) shown.current = decided && isBack(decided, lists) ? { choice, source: decision } : null;

  return useMemo(
    () =>
      kept
        ? {
            ...kept,
            isReconnecting: true,
            // Never send an order to a disconnected account.
            tradeTarget: null,
            viewSourceTradeable: false,
          }
        : decision,
    [kept, decision],
  );
}

/**
 * Returns true if the account is connected and, for a MetaTrader account, its symbol list is loaded. Without the list,
 * the account's name for the symbol is unknown.
 */
const isBack = ({ id, state, platform }: Connection, lists: readonly BrokerSymbolList[]) =>
  state === "connected" && (platform === "crypto" || lists.some(({ connectionId }) => connectionId === id));
