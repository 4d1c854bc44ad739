import { isRecord } from "../../../src/page-api/is-record";
import type { CryptoMarket } from "../../state/accounts/symbols/crypto-catalogue";
import type { TimeframeCode } from "../../state/prices/timeframes";
import { bitgetSymbolOf, entryIn } from "../catalogue";
import { BITGET_REST_BASE } from "../endpoints";
import type { BitgetMarket } from "../market-types";

/** With these codes, days, weeks and months begin at midnight UTC, as the terminal's own bars do. */
const LONG = { D1: "1Dutc", W1: "1Wutc", MN: "1Mutc" };
const GRANULARITIES: Readonly<Record<BitgetMarket, Readonly<Record<TimeframeCode, string>>>> = {
  spot: { M1: "1min", M5: "5min", M15: "15min", M30: "30min", H1: "1h", H4: "4h", ...LONG },
  "usdt-futures": { M1: "1m", M5: "5m", M15: "15m", M30: "30m", H1: "1H", H4: "4H", ...LONG },
};

export function bitgetGranularity(timeframe: string, market: string = "spot"): string | null {
  return isBitgetMarket(market) ? entryIn(GRANULARITIES[market], timeframe) : null;
}

export const isBitgetMarket = (market: unknown): market is BitgetMarket =>
  market === "spot" || market === "usdt-futures";

/** Without a symbol, this address returns the prices of all spot pairs. */
export const BITGET_SPOT_TICKERS_URL = `${BITGET_REST_BASE}/api/v2/spot/market/tickers`;

export function bitgetTickerUrl(pair: string, market: CryptoMarket): string {
  return market === "futures"
    ? `${BITGET_REST_BASE}/api/v2/mix/market/ticker?productType=USDT-FUTURES&symbol=${pair}`
    : `${BITGET_SPOT_TICKERS_URL}?symbol=${pair}`;
}

interface BitgetSeries {
  pair: string;
  granularity: string;
  market: BitgetMarket;
}

/** Returns the names that Bitget uses for a symbol and a timeframe, or null if Bitget doesn't have such candles. */
export function bitgetSeries(symbol: string, timeframe: string, market: BitgetMarket): BitgetSeries | null {
  const pair = bitgetSymbolOf(symbol);
  const granularity = bitgetGranularity(timeframe, market);
  return pair && granularity ? { pair, granularity, market } : null;
}

export interface BitgetCandlesQuery extends BitgetSeries {
  limit: number;
  /** In ms. Bitget rounds this time down to the opening of a candle, and returns only candles that open earlier. */
  endTime?: number | undefined;
  /** True to request candles from Bitget's archive, which reaches further back. */
  history?: boolean;
}

export function bitgetCandlesUrl(query: BitgetCandlesQuery): string {
  const { pair, granularity, market, limit, endTime, history = false } = query;
  const area = market === "spot" ? "spot" : "mix";
  const end = endTime === undefined ? "" : `&endTime=${endTime}`;
  const futures = market === "spot" ? "" : `&productType=USDT-FUTURES${history ? "" : "&kLineType=MARKET"}`;
  return (
    `${BITGET_REST_BASE}/api/v2/${area}/market/${history ? "history-candles" : "candles"}` +
    `?symbol=${pair}&granularity=${granularity}&limit=${limit}${end}${futures}`
  );
}

/** Returns the rows of an answer, or null if Bitget doesn't report success. */
export function bitgetData(answer: unknown): unknown[] | null {
  return isRecord(answer) && answer.code === "00000" && Array.isArray(answer.data) ? answer.data : null;
}
