import { AccountClockStore } from "../state/accounts/account-clock";
import type { ChartOverlayProps } from "./contract";

/**
 * By how many seconds the times of the chart's bars run ahead of UTC, for what comes with a time of its own. Null until an
 * account's clock is known.
 */
export function useBarsAhead({ dataSource, brokerBinding }: ChartOverlayProps): number | null {
  const ahead = AccountClockStore((state) => state.ahead[brokerBinding?.connectionId ?? ""]);
  return dataSource === "bitget" || !brokerBinding ? 0 : (ahead ?? null);
}
