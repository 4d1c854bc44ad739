import { timeframeSeconds } from "../prices/timeframes";
import { apiClient, bodyBytes, MAX_BODY_BYTES } from "../server/api-client";
import type { Candle } from "../types";
import { steadyNow, worldTime } from "../when";
import { AccountClockStore, aheadAt } from "./account-clock";

const TIMEFRAMES = new Set(["M1", "M5", "M15", "M30", "H1", "H4", "D1"]);
const MAX_BARS = 5000;
const PAUSE_MS = 300_000;

/** Returns true if bars of this timeframe are uploaded. Weekly and monthly bars aren't. */
export const isUploaded = (timeframe: string): boolean => TIMEFRAMES.has(timeframe);

const lastUploads = new Map<string, number>();

/** Uploads an account's bars to the server, so that the user's other computers can show charts of this account, too. */
export function uploadServerHistory(
  connectionId: string,
  broker: string,
  platform: string,
  symbol: string,
  timeframe: string,
  bars: readonly Candle[],
): void {
  if (!isUploaded(timeframe) || bars.length < 2) return;
  const key = JSON.stringify([broker, symbol, timeframe]);
  const last = lastUploads.get(key);
  if (last !== undefined && steadyNow() - last < PAUSE_MS) return;
  lastUploads.set(key, steadyNow());
  const closed = bars.slice(-MAX_BARS, hasEnded(connectionId, timeframe, bars) ? undefined : -1);
  const head = { broker, platform, symbol, tf: timeframe };
  const room = MAX_BODY_BYTES - bodyBytes({ ...head, bars: [] });
  apiClient.post("/api/market/history", { ...head, bars: newestThatFit(closed, room) }).catch(() => {});
}

/** Returns true if the last bar is complete. Usually, this bar is still changing, except when the market is closed. */
function hasEnded(connectionId: string, timeframe: string, bars: readonly Candle[]): boolean {
  const ahead = AccountClockStore.getState().ahead[connectionId];
  const now = worldTime() / 1000;
  const end = (bars.at(-1)?.time ?? 0) + timeframeSeconds(timeframe);
  return ahead !== undefined && end <= now + aheadAt(ahead, now);
}

function newestThatFit(bars: readonly Candle[], room: number): readonly Candle[] {
  let used = 0;
  for (let at = bars.length - 1; at >= 0; at--) {
    // The JSON text of a bar contains only ASCII characters, so its length is its size in bytes. Measuring thousands of
    // texts with `bodyBytes` would take too long.
    used += JSON.stringify(bars[at]).length + 1;
    if (used > room) return bars.slice(at + 1);
  }
  return bars;
}
