import { isLent } from "../../state/accounts/history-upload";
import { isSoundBar, sortUniqueBars } from "../../state/prices/candles";
import { apiClient } from "../../state/server/api-client";
import type { Candle } from "../../state/types";

/**
 * The finished bars that other terminals lent to the server, under the name that their account gives the symbol. An
 * empty list for every failure.
 */
export async function fetchServerHistory(symbol: string, timeframe: string, limit = 2000): Promise<Candle[]> {
  if (!isLent(timeframe)) return [];
  const query = `symbol=${encodeURIComponent(symbol)}&tf=${encodeURIComponent(timeframe)}&limit=${limit}`;
  try {
    const answer = await apiClient.get<{ bars?: Candle[] } | null>(`/api/market/history?${query}`);
    return sortUniqueBars((answer?.bars ?? []).filter(isSoundBar));
  } catch {
    return [];
  }
}
