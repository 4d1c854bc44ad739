import { type HiddenConnections, isConnectionVisible } from "../../chart/positions-filter-store";
import type { Connection } from "../../state/types";

/**
 * The linked exchange accounts, and how many of them the panel hides. One that the server doesn't reach is among them: what it
 * holds is open all the same, and all that is read from it tells how old it is.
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
