import { isRecord } from "../../../src/page-api/is-record";
import { recordedNameOf } from "../../feeds/base-coin";
import { bitgetSymbolOf } from "../../feeds/catalogue";
import { BITGET_REST_BASE } from "../../feeds/endpoints";
import { numberOf } from "../../feeds/numbers";
import { bitgetData } from "../../feeds/rest/bitget-rest";
import { fetchFeedJson } from "../../feeds/rest/fetch-with-timeout";
import type { MarketTrade } from "../../feeds/streams/trades";
import { isPositive } from "../../state/numbers";
import { marketHistoryApi } from "../../state/server/market-history-routes";
import { worldTime } from "../../state/when";
import type { TradeGap, TradeRecords } from "./trade-gaps";
import type { TradeSource } from "./trade-source";

const PAGE = 10_000;
const FILLS_PAGE = 500;
const MAX_FILLS_PAGES = 4;
/**
 * How many seconds before (`BEFORE`) and after (`BEHIND`) a gap are also requested. If trades are found on both sides,
 * the answer covers the whole gap.
 */
const BEFORE = 60;
const BEHIND = 3;

/**
 * Loads the trades that are missing in the period `gap`, or only the newest of them if there are too many for one call.
 * They come from the server, or from the exchange if the server lacks them. The two lists are never mixed, because the
 * same trade has different ids and times in them. Throws if neither could provide trades.
 */
export async function loadTrades(
  symbol: string,
  source: TradeSource,
  gap: Pick<TradeGap, "from" | "to" | "pages">,
  signal: AbortSignal,
): Promise<TradeRecords> {
  const recorded = await recordedTrades(symbol, source, gap, signal).catch(() => null);
  // If the server's trades end before the gap, the server may have stopped recording, so ask the exchange instead.
  if (recorded && recorded.to >= gap.from) return recorded;
  // Ask the exchange only for the first page of a gap. For an older page, it would return the same newest trades again.
  const pair = source === "bitget" && gap.pages === 0 ? bitgetSymbolOf(symbol) : null;
  const fills = pair ? await bitgetFills(symbol, pair, gap.from - BEFORE, signal) : recordsOf([], false);
  if (recorded) return { ...fills, goesOn: false };
  if (fills.from >= gap.to || fills.to <= gap.from) throw new Error(`Nobody tells of the trades of ${symbol}`);
  return { ...fills, goesOn: true };
}

async function recordedTrades(
  symbol: string,
  source: TradeSource,
  { from, to }: Pick<TradeGap, "from" | "to">,
  signal: AbortSignal,
): Promise<TradeRecords> {
  const end = Number.isFinite(to) ? (to + BEHIND) * 1000 - 1 : worldTime();
  const name = recordedNameOf(symbol);
  const answer = await marketHistoryApi.trades(name, source, (from - BEFORE) * 1000, end, PAGE, signal);
  if (answer?.ok !== true || !Array.isArray(answer.trades)) throw new Error("The server has no records");
  const rows = answer.trades.filter(isRecord);
  return recordsOf(
    rows.flatMap((row) => tradeOf(symbol, { ...row, price: row.p, size: row.v })),
    rows.length >= PAGE,
  );
}

/** Loads the exchange's newest trades page by page, back to the time `from`, in Unix seconds. */
async function bitgetFills(symbol: string, pair: string, from: number, signal: AbortSignal): Promise<TradeRecords> {
  const trades: MarketTrade[] = [];
  let before = "";
  for (let page = 0; page < MAX_FILLS_PAGES; page++) {
    const url = `${BITGET_REST_BASE}/api/v2/spot/market/fills-history?symbol=${pair}&limit=${FILLS_PAGE}${before}`;
    const rows = bitgetData(await fetchFeedJson(url, signal))?.filter(isRecord);
    const oldest = rows?.at(-1);
    if (!rows || !oldest?.tradeId) break;
    trades.push(...rows.flatMap((row) => tradeOf(symbol, { ...row, side: sideOf(row.side) })));
    if (numberOf(oldest.ts) < from * 1000) break;
    before = `&idLessThan=${encodeURIComponent(String(oldest.tradeId))}`;
  }
  return recordsOf(trades, true);
}

/**
 * Returns the trades, and the period for which none of them is missing, in whole seconds. The last second is excluded,
 * because more trades may follow in it. If older trades were cut off (`isCut`), the first second is excluded, too.
 */
function recordsOf(trades: readonly MarketTrade[], isCut: boolean): TradeRecords {
  let [first, last] = [Number.POSITIVE_INFINITY, 0];
  for (const { ts } of trades) [first, last] = [Math.min(first, ts), Math.max(last, ts)];
  return { trades, from: Math.floor(first / 1000) + (isCut ? 1 : 0), to: Math.floor(last / 1000), goesOn: isCut };
}

const sideOf = (side: unknown) => (String(side).toLowerCase() === "buy" ? "buy" : "sell");

function tradeOf(symbol: string, row: Record<string, unknown>): MarketTrade[] {
  const { side, tradeId } = row;
  const [price, size, ts] = [row.price, row.size, row.ts].map(numberOf) as [number, number, number];
  if ((side !== "buy" && side !== "sell") || ![price, size, ts].every(isPositive)) return [];
  return [{ symbol, tradeId: String(tradeId ?? ""), price, size, side, ts }];
}
