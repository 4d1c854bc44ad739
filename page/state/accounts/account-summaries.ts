import { useMemo } from "react";
import { useShallow } from "zustand/react/shallow";
import { wholeSumOf } from "../partial-list";
import type { ConnectionAccountSummary } from "./account-figures";
import { type AccountNews, currentFigures, useAccountNews } from "./account-news";
import { BrokerStore } from "./broker-store";

export interface AccountSummary {
  connectionId: string;
  broker: string | null;
  balance: number | null;
  equity: number | null;
  margin: number | null;
  freeMargin: number | null;
  profit: number | null;
}

/**
 * Returns the figures of the active account, or of the first account if none is active. They may be outdated: check
 * `useAccountSummaryOutdated`.
 */
export function useAccountSummary(): AccountSummary | null {
  const summary = useAccountNews(useShownAccount());
  return useMemo(() => {
    if (!summary) return null;
    const { connectionId, label, balance, equity, margin, freeMargin, profit } = summary;
    const broker = label === connectionId ? null : label;
    return { connectionId, broker, balance, equity, margin, freeMargin, profit };
  }, [summary]);
}

/** Returns the total swap of all open positions in these accounts. Null if the swap of any position is unknown. */
export const useOpenSwap = (connectionIds: readonly string[]): number | null =>
  useAccountNews(({ positions }) => {
    const rows = connectionIds.flatMap((id) => positions.get(id)?.rows ?? []);
    return wholeSumOf({ rows, missing: [] }, ({ swap }) => swap);
  });

/**
 * If the figures of `useAccountSummary` are outdated, returns when they were last confirmed (a `steadyNow` time, or 0
 * if they never were). Returns null if they are current, or if there is no account.
 */
export function useAccountSummaryOutdated(): number | null {
  const shown = useShownAccount();
  return useAccountNews((news) => {
    const id = shown(news)?.connectionId;
    return id === undefined || currentFigures(news, id) ? null : (news.figuresToldAt.get(id) ?? 0);
  });
}

/** Returns the figures of all MetaTrader accounts. Accounts that have stopped sending data keep their last figures. */
export function useConnectionAccountSummaries(): readonly (ConnectionAccountSummary & { isCurrent: boolean })[] {
  const summaries = useAccountNews((news) => news.summaries);
  const current = useAccountNews(
    useShallow((news) => [...news.summaries.keys()].filter((id) => currentFigures(news, id))),
  );
  return useMemo(
    () => [...summaries.values()].map((summary) => ({ ...summary, isCurrent: current.includes(summary.connectionId) })),
    [summaries, current],
  );
}

function useShownAccount(): (news: AccountNews) => ConnectionAccountSummary | undefined {
  const activeId = BrokerStore((state) => state.activeBroker?.id ?? null);
  return ({ summaries }) => (activeId === null ? summaries.values().next().value : summaries.get(activeId));
}
