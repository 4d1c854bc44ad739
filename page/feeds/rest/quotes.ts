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
import { steadyNow, worldTime } from "../../state/when";
import { coinsPerUnit, singleOf } from "../base-coin";
import { BINANCE_REST_SYMBOLS, BITGET_REST_SYMBOLS, OANDA_REST_INSTRUMENTS, venueIdOf } from "../catalogue";
import { BINANCE_REST_BASE } from "../endpoints";
import { isValidSourceTime, numberOf, withNumbers } from "../numbers";
import { BITGET_SPOT_TICKERS_URL, bitgetData, bitgetTickerUrl } from "./bitget-rest";
import { FEED_REST_TIMEOUT_MS, fetchFeedJson, fetchWithTimeout } from "./fetch-with-timeout";
import { askInTurn } from "./price-turns";

export interface Quote {
  symbol: string;
  bid: number;
  ask: number;
  spread: number;
  /** The time in ISO 8601 format. */
  ts: string;
  /** "sample": the price is invented. "none": there is no price. Never use either of them for trading. */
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

/** Returns one quote for each symbol, in the same order. Symbols in `bitgetSet` are requested from Bitget first. */
export async function fetchQuotesBatch(
  symbols: readonly string[],
  bitgetSet: ReadonlySet<string> = new Set(),
  /** Set `isOfLongList` if the symbols are a part of a long list, whose prices are loaded again and again. */
  options: { allowBitgetFallback?: boolean; isOfLongList?: boolean } = {},
): Promise<Quote[]> {
  const asked = [...new Set(symbols)];
  const atBitget = asked.filter((symbol) => bitgetSet.has(symbol));
  const elsewhere = asked.filter((symbol) => !bitgetSet.has(symbol));
  const bitgetOrFallback = async (symbol: string) =>
    (await fetchBitgetQuote(symbol, options.isOfLongList ? askAllTickers : askTickerInTurn)) ??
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

/**
 * Returns Bitget's price of a symbol, to show it or to check alerts. May wait for earlier requests, so for trading use
 * `fetchPairQuote`.
 */
export async function fetchBitgetQuote(symbol: string, ask = askTickerInTurn): Promise<Quote | null> {
  const pair = bitgetQuoteHandle(symbol);
  const quote = pair && (await fetchPairQuote(pair.handle, pair.markt, ask));
  return quote && { ...quote, symbol };
}

/**
 * Returns the pair at Bitget that provides the price of a symbol, preferably a spot pair. If Bitget's list of pairs
 * isn't completely known, also tries the pairs of the other connected exchanges, because Bitget may have the same pair.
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
 * Returns the public price of a pair. Bitget's price is also used for the other exchanges, as the best available
 * estimate. If Bitget has the pair only on the other market (spot or futures), that price is used. If Bitget has the
 * pair on neither market and the pair is for 1000 coins, the price of one coin is multiplied by 1000.
 */
export async function fetchPairQuote(pair: string, market: CryptoMarket, ask = askTicker): Promise<Quote | null> {
  const own = await ask(pair, market);
  const answer = own === NOT_LISTED ? await ask(pair, market === "spot" ? "futures" : "spot") : own;
  const coins = coinsPerUnit(pair);
  if (answer !== NOT_LISTED || coins === 1) return parseBitgetTickerQuote(answer, pair);
  const coin = await fetchPairQuote(singleOf(pair), market, ask);
  return coin && { ...coin, symbol: pair, bid: coin.bid * coins, ask: coin.ask * coins, spread: coin.spread * coins };
}

const BITGET = "bitget";
const NOT_LISTED = Symbol("not listed");

async function askTicker(pair: string, market: CryptoMarket): Promise<unknown> {
  return fetchWithTimeout<unknown>(bitgetTickerUrl(pair, market), FEED_REST_TIMEOUT_MS, undefined, (response, json) =>
    response.status === 400 ? NOT_LISTED : response.ok ? json() : null,
  ).catch(() => null);
}

const askTickerInTurn: typeof askTicker = (...request) => askInTurn(() => askTicker(...request));

/** Not shorter, because the answer has the prices of some 800 pairs. */
const ALL_LASTS_MS = 4000;
let all: { answer: Promise<unknown>; answeredAt?: number } | undefined;

/**
 * Loads the prices of all spot pairs with one request, and uses them for all pairs within the next few seconds. Bitget
 * answers so few requests a second that a list of 100 coins would wait ten seconds for each new price. A pair that is
 * missing in the answer is requested by itself.
 */
async function askAllTickers(pair: string, market: CryptoMarket): Promise<unknown> {
  if (market === "futures") return askTickerInTurn(pair, market);
  const now = steadyNow();
  if (!all || now - (all.answeredAt ?? now) >= ALL_LASTS_MS)
    all = { answer: askInTurn(() => fetchFeedJson(BITGET_SPOT_TICKERS_URL)) };
  const used = all;
  const answer = await used.answer;
  // Count the time from the answer. Otherwise, a slow answer would be outdated as soon as it has arrived.
  used.answeredAt ??= steadyNow();
  return tickerOf(answer, pair) ? answer : askTickerInTurn(pair, market);
}

/** Ignores prices of other pairs, because the sizes of orders are calculated from this price. */
function parseBitgetTickerQuote(answer: unknown, pair: string): Quote | null {
  const ticker = tickerOf(answer, pair);
  if (!ticker) return null;
  const ts = numberOf(ticker.ts);
  return quoteOf(pair, ticker.bidPr, ticker.askPr, "bitget", isValidSourceTime(ts) ? ts : undefined);
}

const tickerOf = (answer: unknown, pair: string): Record<string, unknown> | undefined =>
  bitgetData(answer)
    ?.filter(isRecord)
    .find(({ symbol }) => symbol === pair);

/** Loads quotes of metals, indices and currency pairs from the server. */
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
        .map((symbol) => ({ ...withNumbers(quote, ["bid", "ask", "spread"]), symbol, source: "oanda" })),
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
