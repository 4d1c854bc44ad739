import { startPoll } from "../../state/poll";
import { marketHistoryApi } from "../../state/server/market-history-routes";
import { worldTime } from "../../state/when";
import { recordedNameOf } from "../base-coin";
import {
  hasLiquidationFeed,
  LIQUIDATION_ZONE_WINDOW_MS,
  type LiquidationPoint,
  parseLiquidationHistory,
} from "./liquidations";

const REFRESH_MS = 60_000;
const RETRY_MS = 2500;
/** Requests overlap by this time, because the server may record some liquidations a little late. */
const OVERLAP_MS = 2 * 60_000;
const MOST_PAGES = 8;

/**
 * Calls `take` now and every minute with the liquidations of the last hours from the server. The server also knows the
 * liquidations that the live stream has missed, for example while the computer slept. Returns a function that ends the
 * requests.
 */
export function followRecentLiquidations(
  symbol: string,
  take: (points: readonly LiquidationPoint[]) => void,
  failed?: () => void,
): () => void {
  let known: readonly LiquidationPoint[] = [];
  return startPoll({
    everyMs: REFRESH_MS,
    retryMs: RETRY_MS,
    slowestMs: 5 * REFRESH_MS,
    restsHidden: true,
    ask: async (signal) => {
      const now = worldTime();
      const oldest = now - LIQUIDATION_ZONE_WINDOW_MS;
      const from = Math.max(oldest, Math.min(now, known.at(-1)?.ts ?? 0) - OVERLAP_MS);
      const newer = await loadRecentLiquidations(symbol, signal, from);
      known = [...known.filter(({ ts }) => ts >= oldest && ts < from), ...newer];
      return known;
    },
    take,
    ...(failed && { failed }),
  }).end;
}

/** Loads the recorded liquidations of a symbol's swap, the oldest first. Rejects if the server can't be reached. */
export async function loadRecentLiquidations(
  symbol: string,
  signal?: AbortSignal,
  since = worldTime() - LIQUIDATION_ZONE_WINDOW_MS,
): Promise<LiquidationPoint[]> {
  const points: LiquidationPoint[] = [];
  if (!hasLiquidationFeed(symbol)) return points;
  const now = worldTime();
  let from = since;
  for (let page = 0; page < MOST_PAGES; page++) {
    const answer = await marketHistoryApi.liquidations(recordedNameOf(symbol), from, now, signal);
    const read = parseLiquidationHistory(answer, symbol);
    points.push(...read);
    const last = read.at(-1);
    if (answer.truncated !== true || !last) break;
    from = last.ts + 1;
  }
  return points;
}
