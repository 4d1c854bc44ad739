import { useMemo } from "react";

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
 * For panels without a chart: the candles of the exchanges, whose volumes are real, and of what these don't trade those of
 * the account that tells its price. Null while an account that may have the symbol is on its way.
 */
export function useSymbolCandles(panelId: string, symbol: string): LoadCandles | null {
  const account = usePriceAccount(panelId, symbol);
  const isComing = useAccountsKnown() === "coming";
  const isPublic = candleSourceOrder(symbol, false).length > 0;
  const from = account && !isPublic && !isExchange(account) ? account : null;
  const [id, name] = [from?.connectionId, from?.name];
  const isUnknown = !isPublic && !from && isComing;
  return useMemo(() => {
    if (isUnknown) return null;
    return id !== undefined && name !== undefined
      ? (timeframe, count) => accountCandles(id, name, timeframe, count)
      : (timeframe, count, signal) => fetchCandles(symbol, timeframe, count, signal);
  }, [isUnknown, id, name, symbol]);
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
