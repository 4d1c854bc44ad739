import { useMemo, useRef } from "react";
import { isExchange } from "../feeds/price-account";
import { candleSourceOrder, fetchCandles } from "../feeds/rest/candles";
import { usePriceAccount } from "../feeds/use-known-accounts";
import { AccountClockStore } from "../state/accounts/account-clock";
import { useAccountsKnown } from "../state/accounts/accounts-known";
import { fetchHistoryPage } from "../state/prices/bar-history";
import type { Candle } from "../state/types";
import { aheadOfNames, utcOfBarTime } from "./bar-time";

export type LoadCandles = (timeframe: string, count: number, signal: AbortSignal) => Promise<Candle[]>;

/**
 * Returns a function that loads a symbol's candles, for panels without a chart. The candles come from the exchanges,
 * because their volumes are real. If the exchanges have none, the candles come from the account that provides the
 * symbol's price. Returns null while such an account may still connect.
 */
export function useSymbolCandles(panelId: string, symbol: string): LoadCandles | null {
  const account = usePriceAccount(panelId, symbol);
  const newest = useRef(account);
  newest.current = account;
  const isPublic = candleSourceOrder(symbol, false).length > 0;
  const isAwaited = useAccountsKnown() === "coming" && !isPublic && !account;
  // Candles of the exchanges don't depend on the account, so don't load them again when the account changes.
  const from = isPublic ? null : account?.connectionId;
  return useMemo(() => {
    if (isAwaited) return null;
    return async (timeframe, count, signal) => {
      const candles = await fetchCandles(symbol, timeframe, count, signal);
      const { current: other } = newest;
      if (candles.length > 0 || !other || isExchange(other)) return candles;
      return accountCandles(other.connectionId, other.name, timeframe, count);
    };
  }, [isAwaited, from, symbol]);
}

/**
 * Loads the newest candles of an account. `name` is the account's name for the symbol. The times are converted to UTC.
 */
export async function accountCandles(
  connectionId: string,
  name: string,
  timeframe: string,
  count: number,
): Promise<Candle[]> {
  const { bars } = await fetchHistoryPage(connectionId, name, timeframe, 0, count);
  return barsInUtc(bars, connectionId, timeframe);
}

/** Converts the times of an account's bars to UTC. */
export function barsInUtc(bars: readonly Candle[], connectionId: string | null, timeframe: string): Candle[] {
  const ahead = aheadOfNames(AccountClockStore.getState().ahead[connectionId ?? ""] ?? null, timeframe);
  return bars.map((bar) => ({ ...bar, time: utcOfBarTime(bar.time, ahead) }));
}
