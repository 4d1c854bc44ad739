import { type HiddenConnections, isConnectionVisible } from "../../chart/positions-filter-store";
import type { Connection } from "../../state/types";

/**
 * The exchange accounts that can tell their positions, and how many of them the panel hides. `away`: linked, and not reached
 * by the server; what they hold nobody knows.
 */
export function exchangeAccounts(
  connections: readonly Connection[],
  hidden: HiddenConnections,
): { shown: readonly Connection[]; hiddenCount: number; away: readonly Connection[] } {
  const linked = connections.filter(({ platform, enabled }) => platform === "crypto" && enabled !== false);
  const visible = linked.filter(({ id }) => isConnectionVisible(hidden, id));
  const isConnected = ({ state }: Connection) => state === "connected";
  const shown = visible.filter(isConnected);
  return {
    shown,
    hiddenCount: linked.filter(isConnected).length - shown.length,
    away: visible.filter((one) => !isConnected(one) && one.verfuegbarkeitGrund !== "nicht_in_liste"),
  };
}
