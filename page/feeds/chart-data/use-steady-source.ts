import { useMemo, useRef } from "react";
import type { Connection } from "../../state/types";
import { useLasting } from "../../state/use-lasting";
import type { BrokerSymbolList } from "./broker-symbols";
import type { ChartSourceState } from "./types";

/** So long another account doesn't take the place of one that connects again. */
const PATIENCE_MS = 30_000;

/**
 * The decision for a source, but for a while the one before it when its account has gone: a hiccup of some seconds would
 * show another broker's prices and throw the bars and the view away. While nobody else has the symbol, that while has no
 * end. `choice` names what the user has chosen: with another one nothing is kept.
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
            // No order goes to an account that isn't there.
            tradeTarget: null,
            viewSourceTradeable: false,
          }
        : decision,
    [kept, decision],
  );
}

/** Its symbols are read anew each time it connects; before, its own name for a symbol isn't known. */
const isBack = ({ id, state, platform }: Connection, lists: readonly BrokerSymbolList[]) =>
  state === "connected" && (platform === "crypto" || lists.some(({ connectionId }) => connectionId === id));
