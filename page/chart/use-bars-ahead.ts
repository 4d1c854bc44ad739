import { AccountClockStore, type BarsAhead } from "../state/accounts/account-clock";
import type { ChartOverlayProps } from "./contract";

/**
 * Returns how far the clock of the chart's bars is ahead of UTC (see `BarsAhead`), or null while the account's clock is
 * unknown. Use this to show UTC times on the chart, and to store or share times of the chart in UTC.
 */
export function useBarsAhead({
  dataSource,
  brokerBinding,
}: Pick<ChartOverlayProps, "dataSource" | "brokerBinding">): BarsAhead | null {
  const ahead = AccountClockStore((state) => state.ahead[brokerBinding?.connectionId ?? ""]);
  return dataSource === "bitget" || !brokerBinding ? 0 : (ahead ?? null);
}
