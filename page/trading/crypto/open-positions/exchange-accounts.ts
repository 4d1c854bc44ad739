import { type HiddenConnections, isConnectionVisible } from "../../../chart/positions-filter-store";
import type { AvailabilityReason, Connection } from "../../../state/types";

/** The server didn't say what is linked: that isn't gone, and its positions are still open. */
const UNHEARD: ReadonlySet<AvailabilityReason | undefined> = new Set(["auth", "malformed", "poll_fehler"]);

/** The exchange accounts that can tell their positions, or could, and how many of them the panel hides. */
export function exchangeAccounts(
  connections: readonly Connection[],
  hidden: HiddenConnections,
): { shown: readonly Connection[]; hiddenCount: number } {
  const linked = connections.filter(
    ({ platform, enabled, state, verfuegbarkeitGrund }) =>
      platform === "crypto" && enabled !== false && (state === "connected" || UNHEARD.has(verfuegbarkeitGrund)),
  );
  const shown = linked.filter(({ id }) => isConnectionVisible(hidden, id));
  return { shown, hiddenCount: linked.length - shown.length };
}
