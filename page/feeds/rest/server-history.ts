import { isUploaded } from "../../state/accounts/history-upload";
import { apiClient } from "../../state/server/api-client";
import type { Candle } from "../../state/types";
import { serverBars } from "./server-bars";

/**
 * Loads completed bars that the user's computers have uploaded to the server. `symbol` must be the broker's own name
 * for the symbol, such as "EURUSD.m". Returns an empty list after any error.
 */
export async function fetchServerHistory(symbol: string, timeframe: string, limit = 2000): Promise<Candle[]> {
  if (!isUploaded(timeframe)) return [];
  const query = `symbol=${encodeURIComponent(symbol)}&tf=${encodeURIComponent(timeframe)}&limit=${limit}`;
  try {
    const answer = await apiClient.get<{ bars?: Candle[] } | null>(`/api/market/history?${query}`);
    return serverBars(answer?.bars ?? []);
  } catch {
    return [];
  }
}
