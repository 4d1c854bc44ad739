import { AccountClockStore, type BarsAhead } from "../state/accounts/account-clock";
import type { ChartOverlayProps } from "./contract";

/**
 * By how much the times of the chart's bars run ahead of UTC, for what comes with a time of its own and for what is kept or
 * shared. Null until an account's clock is known.
 */
export function useBarsAhead({
  dataSource,
  brokerBinding,
}: Pick<ChartOverlayProps, "dataSource" | "brokerBinding">): BarsAhead | null {
  const ahead = AccountClockStore((state) => state.ahead[brokerBinding?.connectionId ?? ""]);
  return dataSource === "bitget" || !brokerBinding ? 0 : (ahead ?? null);
}
