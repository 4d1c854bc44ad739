import { useMemo, useRef } from "react";
import type { Connection } from "../../state/types";
import { useLasting } from "../../state/use-lasting";
import type { BrokerSymbolList } from "./broker-symbols";
import type { ChartSourceState } from "./types";

/** For this long, a chart waits for its disconnected account instead of showing another one. */
const PATIENCE_MS = 30_000;

/**
 * Returns `decision`. But if the account that the chart has shown is disconnected, keeps this account for a while.
 * Otherwise an interruption of some seconds would show another broker's prices, and the bars and the view would be
 * lost. If no other account has the symbol, the chart waits without a limit. `choice` identifies the user's choice of a
 * source. After a new choice, the old account isn't kept.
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
 * Returns true if the account is connected and its symbols are loaded, because its name for the symbol isn't known
 * before.
 */
const isBack = ({ id, state, platform }: Connection, lists: readonly BrokerSymbolList[]) =>
  state === "connected" && (platform === "crypto" || lists.some(({ connectionId }) => connectionId === id));
