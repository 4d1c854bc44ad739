import { type HiddenConnections, isConnectionVisible } from "../../chart/positions-filter-store";
import type { Connection } from "../../state/types";

/**
 * Returns the linked exchange accounts that are shown, and how many accounts the user has hidden. Accounts that the
 * server can't reach are included, because they may still have open positions.
 */
export function exchangeAccounts(
  connections: readonly Connection[],
  hidden: HiddenConnections,
): { shown: readonly Connection[]; hiddenCount: number } {
  const linked = connections.filter(
    ({ platform, enabled, verfuegbarkeitGrund }) =>
      platform === "crypto" && enabled !== false && verfuegbarkeitGrund !== "nicht_in_liste",
  );
  const shown = linked.filter(({ id }) => isConnectionVisible(hidden, id));
  return { shown, hiddenCount: linked.length - shown.length };
}
