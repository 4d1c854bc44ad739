import { isRecord } from "../../../src/page-api/is-record";
import { t } from "../../texts";
import { formatShortDateTime } from "../../texts/times";
import { errorText } from "../error-text";
import { finiteOrNull } from "../numbers";
import type { Told } from "../told";
import type { MtDeal } from "../types";
import { accountKey, noteDeals } from "./identity";

export interface DealsResult extends Told<MtDeal> {
  /** "no_bridge", "deals_failed" or the bridge's own text. */
  error: string | null;
}

export async function loadHistoryDeals(connectionId: string, days?: number): Promise<DealsResult> {
  const failed = (error: string): DealsResult => ({ rows: [], missing: [], error });
  const bridge = window.terminal?.bridge;
  if (!bridge?.historyDeals) return failed("no_bridge");
  const account = accountKey(connectionId);
  try {
    const answer = await bridge.historyDeals({ connection_id: connectionId, ...(days ? { days } : {}) });
    if (answer.ok !== true) return failed(answer.error || "deals_failed");
    const { deals, truncated } = answer.result as { deals?: unknown; truncated?: unknown };
    const rows = deals ?? [];
    if (!Array.isArray(rows) || !rows.every(isRecord)) return failed("deals_failed");
    if (days && !truncated && account === accountKey(connectionId)) noteDeals(connectionId, rows, days);
    return { rows, missing: truncated ? [dealsBefore(rows)] : [], error: null };
  } catch (error) {
    return failed(errorText(error));
  }
}

/** A list that was cut holds the newest. */
function dealsBefore(deals: readonly MtDeal[]): string {
  const times = deals.map(({ time }) => finiteOrNull(time)).filter((time) => time !== null);
  const first = times.reduce((a, b) => Math.min(a, b), Number.POSITIVE_INFINITY);
  return t("history.before", { time: formatShortDateTime(first * 1000) });
}
