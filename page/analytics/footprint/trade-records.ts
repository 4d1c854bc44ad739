import { isRecord } from "../../../src/page-api/is-record";
import { bitgetSymbolOf } from "../../feeds/catalogue";
import { BITGET_REST_BASE } from "../../feeds/endpoints";
import { numberOf } from "../../feeds/numbers";
import { bitgetData } from "../../feeds/rest/bitget-rest";
import { fetchFeedJson } from "../../feeds/rest/fetch-with-timeout";
import type { MarketTrade } from "../../feeds/streams/trades";
import { isPositive } from "../../state/numbers";
import { marketHistoryApi } from "../../state/server/market-history-routes";
import type { TradeSource } from "./trade-source";

const PAGE = 500;
const MAX_PAGES = 4;
const RECORD_PAGE = 10_000;
const MAX_RECORD_PAGES = 6;

interface TradeRecords {
  trades: MarketTrade[];
  /** False when an answer is missing, and some trades may be with it. */
  isWhole: boolean;
}

/** What was traded since a time (ms), as far as the server and the exchange tell; one of them is enough. */
export async function loadTradesSince(
  symbol: string,
  source: TradeSource,
  since: number,
  signal: AbortSignal,
): Promise<TradeRecords> {
  const pair = source === "bitget" ? bitgetSymbolOf(symbol) : null;
  const [recorded, fills] = await Promise.all([
    recordedTrades(symbol, source, since, signal),
    pair ? bitgetFills(symbol, pair, since, signal) : { trades: [], isWhole: false },
  ]);
  // Those with ids first: equal ones can't be told apart without.
  const trades = [...fills.trades, ...recorded.trades].filter(({ ts }) => ts >= since);
  return { trades, isWhole: recorded.isWhole || fills.isWhole };
}

/** The newest first, page by page back to the time: a lively market fills one in minutes. */
async function recordedTrades(
  symbol: string,
  source: TradeSource,
  since: number,
  signal: AbortSignal,
): Promise<TradeRecords> {
  const trades: MarketTrade[] = [];
  let to = Date.now();
  for (let page = 0; page < MAX_RECORD_PAGES; page++) {
    const rows = await recordedPage(symbol, source, since, to, signal);
    // All are asked for again then: those of the first pages would be counted twice.
    if (!rows) return { trades: [], isWhole: false };
    // Of the same moment some may be on either page; whoever takes them counts each once.
    trades.push(...rows);
    const oldest = rows.reduce((time, { ts }) => Math.min(time, ts), to);
    if (rows.length < RECORD_PAGE || oldest >= to) break;
    to = oldest;
  }
  return { trades, isWhole: true };
}

async function recordedPage(symbol: string, source: TradeSource, since: number, to: number, signal: AbortSignal) {
  try {
    const answer = await marketHistoryApi.trades(symbol, source, since, to, RECORD_PAGE, signal);
    if (answer?.ok !== true || !Array.isArray(answer.trades)) return null;
    return answer.trades.flatMap((row) => tradeOf(symbol, isRecord(row) ? { ...row, price: row.p, size: row.v } : {}));
  } catch {
    return null;
  }
}

/** Its newest trades, page by page back to the time. */
async function bitgetFills(symbol: string, pair: string, since: number, signal: AbortSignal): Promise<TradeRecords> {
  const trades: MarketTrade[] = [];
  let before = "";
  for (let page = 0; page < MAX_PAGES; page++) {
    const url = `${BITGET_REST_BASE}/api/v2/spot/market/fills-history?symbol=${pair}&limit=${PAGE}${before}`;
    const rows = bitgetData(await fetchFeedJson(url, signal))?.filter(isRecord);
    if (!rows) break;
    trades.push(...rows.flatMap((row) => tradeOf(symbol, { ...row, side: sideOf(row.side) })));
    const oldest = rows.at(-1);
    if (rows.length < PAGE || numberOf(oldest?.ts) < since) return { trades, isWhole: true };
    if (!oldest?.tradeId) break;
    before = `&idLessThan=${encodeURIComponent(String(oldest.tradeId))}`;
  }
  return { trades, isWhole: false };
}

const sideOf = (side: unknown) => (String(side).toLowerCase() === "buy" ? "buy" : "sell");

function tradeOf(symbol: string, row: Record<string, unknown>): MarketTrade[] {
  const { side, tradeId } = row;
  const [price, size, ts] = [row.price, row.size, row.ts].map(numberOf) as [number, number, number];
  if ((side !== "buy" && side !== "sell") || ![price, size, ts].every(isPositive)) return [];
  return [{ symbol, tradeId: String(tradeId ?? ""), price, size, side, ts }];
}
