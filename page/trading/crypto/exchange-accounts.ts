import { type HiddenConnections, isConnectionVisible } from "../../chart/positions-filter-store";
import type { Connection } from "../../state/types";

/** The exchange accounts that can tell their positions, and how many of them the panel hides. */
export function exchangeAccounts(
  connections: readonly Connection[],
  hidden: HiddenConnections,
): { shown: readonly Connection[]; hiddenCount: number } {
  const linked = connections.filter(
    ({ platform, enabled, state }) => platform === "crypto" && enabled !== false && state === "connected",
  );
  const shown = linked.filter(({ id }) => isConnectionVisible(hidden, id));
  return { shown, hiddenCount: linked.length - shown.length };
}
