import { isRecord } from "../../../src/page-api/is-record";
import { allBefore, askDays } from "../ask-fitting";
import { errorText } from "../error-text";
import { finiteOrNull } from "../numbers";
import type { PartialList } from "../partial-list";
import type { MtDeal } from "../types";
import { tellDealTime } from "./account-clock";
import { accountKey, lastDealOf, noteDeals } from "./identity";

export interface DealsResult extends PartialList<MtDeal> {
  /** "no_bridge", "deals_failed" or the bridge program's own message. */
  error: string | null;
}

/**
 * Loads the deals of the last `days` days, and returns the newest deal first. If one answer can't hold all deals, loads
 * the newest ones and sets `missing`.
 */
export async function loadHistoryDeals(connectionId: string, days: number): Promise<DealsResult> {
  const [account, lastDeal] = [accountKey(connectionId), lastDealOf(connectionId)];
  let isCut = false;
  const ask = async (fitting: number): Promise<MtDeal[]> => {
    const bridge = window.terminal?.bridge;
    if (!bridge?.historyDeals) throw new Error("no_bridge");
    const answer = await bridge.historyDeals({ connection_id: connectionId, days: fitting });
    if (answer.ok !== true) throw new Error(answer.error || "deals_failed");
    const { deals, truncated } = answer.result as { deals?: unknown; truncated?: unknown };
    const rows = deals ?? [];
    if (!Array.isArray(rows) || !rows.every(isRecord)) throw new Error("deals_failed");
    isCut = Boolean(truncated);
    return [...rows].sort(laterFirst);
  };
  try {
    const told = await askDays(ask, days);
    const { rows } = told;
    tellDealTime(
      connectionId,
      rows.reduce((last, { time }) => Math.max(last, finiteOrNull(time) ?? 0), 0),
    );
    const missing = isCut ? [allBefore(oldestOf(rows))] : told.missing;
    // If a known deal is missing in the list, `noteDeals` may conclude that another account uses the connection now. So
    // don't call `noteDeals` if the bridge program has cut deals off the list.
    const isTelling = !isCut && account === accountKey(connectionId);
    const needed = isTelling && noteDeals(connectionId, rows, days, lastDeal);
    if (needed) void loadHistoryDeals(connectionId, needed);
    return { rows, missing, error: null };
  } catch (error) {
    return { rows: [], missing: [], error: errorText(error) };
  }
}

/**
 * Compares two deals for sorting. The bridge program doesn't promise any order. Deals of the same second are sorted by
 * their tickets, because later deals have higher tickets. On some accounts, a trade has one ticket for its opening
 * (`entry` 0) and its closing (`entry` 1), so the closing counts as the later deal.
 */
function laterFirst(a: MtDeal, b: MtDeal): number {
  const difference = (field: string) => (Number(b[field]) || 0) - (Number(a[field]) || 0);
  return difference("time") || difference("ticket") || difference("entry");
}

const oldestOf = (deals: readonly MtDeal[]): number =>
  1000 * deals.reduce((first, { time }) => Math.min(first, finiteOrNull(time) ?? first), Number.POSITIVE_INFINITY);
