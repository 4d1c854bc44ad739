import { useMemo } from "react";
import { useShallow } from "zustand/react/shallow";
import { wholeSumOf } from "../told";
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

/** The figures of the active account, or of the first one while none is active. They may be old: see below. */
export function useAccountSummary(): AccountSummary | null {
  const summary = useAccountNews(useShownAccount());
  return useMemo(() => {
    if (!summary) return null;
    const { connectionId, label, balance, equity, margin, freeMargin, profit } = summary;
    const broker = label === connectionId ? null : label;
    return { connectionId, broker, balance, equity, margin, freeMargin, profit };
  }, [summary]);
}

/** What these accounts' open positions have cost or earned overnight; null while one of them doesn't tell. */
export const useOpenSwap = (connectionIds: readonly string[]): number | null =>
  useAccountNews(({ positions }) => {
    const rows = connectionIds.flatMap((id) => positions.get(id)?.rows ?? []);
    return wholeSumOf({ rows, missing: [] }, ({ swap }) => swap);
  });

/** When the same figures were last confirmed, by `steadyNow`; null while they are what the account has now. */
export function useAccountSummaryOutdated(): number | null {
  const shown = useShownAccount();
  return useAccountNews((news) => {
    const id = shown(news)?.connectionId;
    return id === undefined || currentFigures(news, id) ? null : (news.figuresToldAt.get(id) ?? 0);
  });
}

/** The money of every MetaTrader account; those that have fallen silent stand there with their last figures. */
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
