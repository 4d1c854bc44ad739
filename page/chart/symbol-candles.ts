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
 * For panels without a chart: the candles of the exchanges, whose volumes are real, and where these have none those of the
 * account that tells the symbol's price. Null while such an account is on its way.
 */
export function useSymbolCandles(panelId: string, symbol: string): LoadCandles | null {
  const account = usePriceAccount(panelId, symbol);
  const newest = useRef(account);
  newest.current = account;
  const isPublic = candleSourceOrder(symbol, false).length > 0;
  const isAwaited = useAccountsKnown() === "coming" && !isPublic && !account;
  // What the exchanges have is no other with another account.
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

/** The newest bars of an account under its own name for the symbol, by UTC as those of the exchanges. */
export async function accountCandles(
  connectionId: string,
  name: string,
  timeframe: string,
  count: number,
): Promise<Candle[]> {
  const ahead = aheadOfNames(AccountClockStore.getState().ahead[connectionId] ?? null, timeframe);
  const { bars } = await fetchHistoryPage(connectionId, name, timeframe, 0, count);
  return bars.map((bar) => ({ ...bar, time: utcOfBarTime(bar.time, ahead) }));
}
