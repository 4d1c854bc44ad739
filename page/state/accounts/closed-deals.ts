import { isRecord } from "../../../src/page-api/is-record";
import { errorText } from "../error-text";
import type { MtDeal } from "../types";

export interface DealsResult {
  deals: MtDeal[];
  truncated: boolean;
  /** "no_bridge", "deals_failed" or the bridge's own text. */
  error: string | null;
}

export async function loadHistoryDeals(connectionId: string, days?: number): Promise<DealsResult> {
  const failed = (error: string): DealsResult => ({ deals: [], truncated: false, error });
  const bridge = window.terminal?.bridge;
  if (!bridge?.historyDeals) return failed("no_bridge");
  try {
    const answer = await bridge.historyDeals({ connection_id: connectionId, ...(days ? { days } : {}) });
    if (answer.ok !== true) return failed(answer.error || "deals_failed");
    const { deals, truncated } = answer.result as { deals?: unknown; truncated?: unknown };
    const list = deals ?? [];
    if (!Array.isArray(list) || !list.every(isRecord)) return failed("deals_failed");
    return { deals: list, truncated: Boolean(truncated), error: null };
  } catch (error) {
    return failed(errorText(error));
  }
}
