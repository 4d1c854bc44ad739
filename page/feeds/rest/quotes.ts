import { isRecord } from "../../../src/page-api/is-record";
import {
  type CryptoMarket,
  exchangesWithCatalogue,
  isCryptoCatalogueComplete,
  toExchangeSymbol,
} from "../../state/accounts/symbols/crypto-catalogue";
import { notePublicPrices } from "../../state/accounts/symbols/price-digits";
import { isPositive } from "../../state/numbers";
import { apiClient } from "../../state/server/api-client";
import { worldTime } from "../../state/when";
import { coinsPerUnit, singleOf } from "../base-coin";
import { BINANCE_REST_SYMBOLS, BITGET_REST_SYMBOLS, OANDA_REST_INSTRUMENTS, venueIdOf } from "../catalogue";
import { BINANCE_REST_BASE } from "../endpoints";
import { isValidSourceTime, numberOf } from "../numbers";
import { bitgetData, bitgetTickerUrl } from "./bitget-rest";
import { FEED_REST_TIMEOUT_MS, fetchFeedJson, fetchWithTimeout } from "./fetch-with-timeout";

export interface Quote {
  symbol: string;
  bid: number;
  ask: number;
  spread: number;
  /** ISO 8601 */
  ts: string;
  /** "sample" is a made-up price and "none" no price at all: never act on these. */
  source: "binance" | "bitget" | "oanda" | "sample" | "none";
}

const SAMPLE_PRICES: Readonly<Record<string, number>> = {
  XAUUSD: 2685.4,
  BTCUSD: 95_400,
  ETHUSD: 3450,
  EURUSD: 1.084,
  GBPUSD: 1.262,
  USDJPY: 156.3,
  USDCHF: 0.907,
  NAS100: 21_450,
  US30: 44_120,
  SPX500: 5970,
};

/** One quote per symbol, in their order. Those in `bitgetSet` are asked at Bitget first. */
export async function fetchQuotesBatch(
  symbols: readonly string[],
  bitgetSet: ReadonlySet<string> = new Set(),
  options: { allowBitgetFallback?: boolean } = {},
): Promise<Quote[]> {
  const asked = [...new Set(symbols)];
  const atBitget = asked.filter((symbol) => bitgetSet.has(symbol));
  const elsewhere = asked.filter((symbol) => !bitgetSet.has(symbol));
  const bitgetOrFallback = async (symbol: string) =>
    (await fetchBitgetQuote(symbol)) ??
    (options.allowBitgetFallback === false ? null : await fetchBinanceQuote(symbol));
  const answers = await Promise.all([
    ...atBitget.map(bitgetOrFallback),
    ...elsewhere.map(fetchBinanceQuote),
    fetchOandaQuotes(elsewhere),
  ]);
  const quotes = new Map(answers.flat().flatMap((quote) => (quote ? [[quote.symbol, quote] as const] : [])));
  return symbols.map((symbol) => quotes.get(symbol) ?? sampleQuote(symbol));
}

export async function fetchBinanceQuote(symbol: string): Promise<Quote | null> {
  const id = venueIdOf(BINANCE_REST_SYMBOLS, symbol);
  if (!id) return null;
  const answer = await fetchFeedJson(`${BINANCE_REST_BASE}/api/v3/ticker/bookTicker?symbol=${id}`);
  return isRecord(answer) ? quoteOf(symbol, answer.bidPrice, answer.askPrice, "binance") : null;
}

export async function fetchBitgetQuote(symbol: string): Promise<Quote | null> {
  const pair = bitgetQuoteHandle(symbol);
  const quote = pair && (await fetchPairQuote(pair.handle, pair.markt));
  return quote && { ...quote, symbol };
}

/**
 * The pair that stands for a symbol at Bitget, spot before futures. Where its own list isn't known, whatever another
 * linked exchange trades is asked for there.
 */
export function bitgetQuoteHandle(symbol: string): { handle: string; markt: CryptoMarket } | null {
  const others = isCryptoCatalogueComplete(BITGET) ? [] : exchangesWithCatalogue();
  for (const exchange of [BITGET, ...others]) {
    for (const markt of ["spot", "futures"] as const) {
      const handle = toExchangeSymbol(symbol, exchange, markt);
      if (handle) return { handle, markt };
    }
  }
  const handle = venueIdOf(BITGET_REST_SYMBOLS, symbol);
  if (handle) return { handle, markt: "spot" };
  const single = coinsPerUnit(symbol) > 1 ? bitgetQuoteHandle(singleOf(symbol)) : null;
  return single && { ...single, handle: `${symbol.toUpperCase()}T` };
}

/**
 * The public price of a pair, at whatever exchange it is traded: Bitget's is the nearest that can be had of all of them. It
 * is that of the other market where Bitget doesn't have the pair on this one, and where it has neither of a pair that is
 * traded by the thousand, so many times that of the single coin.
 */
export async function fetchPairQuote(pair: string, market: CryptoMarket): Promise<Quote | null> {
  const own = await askTicker(pair, market);
  const answer = own === NOT_LISTED ? await askTicker(pair, market === "spot" ? "futures" : "spot") : own;
  const coins = coinsPerUnit(pair);
  if (answer !== NOT_LISTED || coins === 1) return parseBitgetTickerQuote(answer, pair);
  const coin = await fetchPairQuote(singleOf(pair), market);
  return coin && { ...coin, symbol: pair, bid: coin.bid * coins, ask: coin.ask * coins, spread: coin.spread * coins };
}

const BITGET = "bitget";
const NOT_LISTED = Symbol("not listed");

async function askTicker(pair: string, market: CryptoMarket): Promise<unknown> {
  return fetchWithTimeout<unknown>(bitgetTickerUrl(pair, market), FEED_REST_TIMEOUT_MS, undefined, (response, json) =>
    response.status === 400 ? NOT_LISTED : response.ok ? json() : null,
  ).catch(() => null);
}

/** Orders are sized by it: another pair's price must not pass for this one's. */
function parseBitgetTickerQuote(answer: unknown, pair: string): Quote | null {
  const ticker = bitgetData(answer)?.find((one) => isRecord(one) && one.symbol === pair);
  if (!isRecord(ticker)) return null;
  const ts = numberOf(ticker.ts);
  return quoteOf(pair, ticker.bidPr, ticker.askPr, "bitget", isValidSourceTime(ts) ? ts : undefined);
}

/** Metals, indices and currency pairs, through the server. */
export async function fetchOandaQuotes(symbols: readonly string[]): Promise<Quote[]> {
  const idOf = (symbol: string) => venueIdOf(OANDA_REST_INSTRUMENTS, symbol);
  const asked = [...new Set(symbols.map(idOf))].filter((id) => id !== null);
  if (asked.length === 0) return [];
  try {
    const ids = encodeURIComponent(asked.join(","));
    const answer = await apiClient.get<{ quotes?: ServerQuote[]; error?: unknown } | null>(
      `/api/market/quote?symbols=${ids}`,
    );
    if (!answer || answer.error || !Array.isArray(answer.quotes)) return [];
    return answer.quotes.flatMap((quote) =>
      symbols
        .filter((symbol) => idOf(symbol) === quote.symbol)
        .map((symbol) => ({ ...quote, symbol, source: "oanda" })),
    );
  } catch {
    return [];
  }
}

type ServerQuote = Omit<Quote, "source">;

function sampleQuote(symbol: string): Quote {
  const price = Object.hasOwn(SAMPLE_PRICES, symbol) ? SAMPLE_PRICES[symbol] : undefined;
  if (price === undefined) return emptyQuote(symbol);
  const spread = price * 0.0001;
  return { symbol, bid: price - spread / 2, ask: price + spread / 2, spread, ts: isoNow(), source: "sample" };
}

const emptyQuote = (symbol: string): Quote => ({
  symbol,
  bid: 0,
  ask: 0,
  spread: 0,
  ts: isoNow(),
  source: "none",
});

function quoteOf(
  symbol: string,
  bidText: unknown,
  askText: unknown,
  source: Quote["source"],
  ms = worldTime(),
): Quote | null {
  const [bid, ask] = [numberOf(bidText), numberOf(askText)];
  if (!isPositive(bid) || !isPositive(ask)) return null;
  notePublicPrices(symbol, bid, ask);
  return { symbol, bid, ask, spread: ask - bid, ts: new Date(ms).toISOString(), source };
}

const isoNow = () => new Date(worldTime()).toISOString();
