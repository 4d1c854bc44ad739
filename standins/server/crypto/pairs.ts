import type { PriceProcess } from "../../market";
import { bookAt } from "../../market/book";
import { ASSETS, type Listing } from "../../market/listings";

export type MarketKind = "spot" | "futures";

export interface Pair {
  symbol: string;
  market: MarketKind;
  coin: string;
  pricePrecision: number;
  quantityPrecision: number;
  sizeStep: number;
  minTradeAmount: number;
  minTradeUsdt: number;
  maxLeverage: number;
  takerFeeRate: number;
  makerFeeRate: number;
}

/** The best prices in the order book, and the price of the last trade. */
export interface Touch {
  bid: number;
  ask: number;
  last: number;
}

const MAX_LEVERAGE: Record<string, number> = { BTCUSDT: 125, ETHUSDT: 100 };
/** The size steps of futures that are larger than the number of decimals suggests, such as 10 instead of 1. */
const COARSE_STEPS: Record<string, number> = { SOLUSDT: 0.1, XRPUSDT: 10 };

export function pairOf(prices: PriceProcess, symbol: string, market: MarketKind): Pair | undefined {
  const listing = coinListing(prices, symbol);
  if (!listing) return undefined;
  const [coin] = listing.assets;
  const futures = market === "futures";
  // Choose the decimals so that the smallest size is worth a few dollars in futures, and a few cents in spot.
  const usual = Math.max(0, Math.floor(Math.log10(ASSETS.get(coin)?.value ?? 1)));
  const quantityPrecision = futures ? usual : usual + 2;
  const sizeStep = (futures && COARSE_STEPS[symbol]) || Number((10 ** -quantityPrecision).toFixed(quantityPrecision));
  return {
    symbol,
    market,
    coin,
    pricePrecision: listing.digits,
    quantityPrecision,
    sizeStep,
    minTradeAmount: sizeStep,
    minTradeUsdt: 5,
    maxLeverage: futures ? (MAX_LEVERAGE[symbol] ?? 50) : 1,
    takerFeeRate: futures ? 0.0006 : 0.001,
    makerFeeRate: futures ? 0.0002 : 0.001,
  };
}

export const pairSymbols = (prices: PriceProcess) =>
  prices.instruments.filter(({ kind }) => kind === "crypto").map(({ name }) => `${name}T`);

/** Returns the current prices of a pair. They are the same as in the exchange's public ticker. */
export function touchOf(prices: PriceProcess, symbol: string): Touch {
  const now = prices.nowOf(symbol);
  const { bids, asks } = bookAt(prices, symbol, now, 1);
  const last = prices.quote(symbol, now)?.last ?? 0;
  return { bid: best(bids) ?? last, ask: best(asks) ?? last, last };
}

const best = (side: Map<number, number>): number | undefined => side.keys().next().value;

function coinListing(prices: PriceProcess, symbol: string): Listing | undefined {
  const listing = symbol.endsWith("USDT") ? prices.listing(symbol) : undefined;
  return listing?.kind === "crypto" ? listing : undefined;
}
