import type { CryptoMarket } from "../state/accounts/symbols/crypto-catalogue";
import { instrumentOf } from "../state/accounts/symbols/instrument";

/** The symbols whose data is requested from an exchange or price source, each with its name there. */
type VenueIds = Readonly<Record<string, string>>;

const BITGET_COINS: VenueIds = { BTCUSD: "BTCUSDT", ETHUSD: "ETHUSDT", SOLUSD: "SOLUSDT" };
const BITGET_MAJORS: VenueIds = { BTCUSD: "BTCUSDT", ETHUSD: "ETHUSDT" };
const BINANCE_STREAMED: VenueIds = { BTCUSD: "btcusdt", ETHUSD: "ethusdt" };
const OANDA_IDS: VenueIds = {
  XAUUSD: "XAU_USD",
  GBPUSD: "GBP_USD",
  USDJPY: "USD_JPY",
  USDCHF: "USD_CHF",
  NAS100: "NAS100_USD",
  US30: "US30_USD",
  SPX500: "SPX500_USD",
};

export const BITGET_TICKER_SYMBOLS = BITGET_COINS;
export const BITGET_SPOT_STREAM_SYMBOLS = BITGET_MAJORS;
export const BITGET_FUTURES_STREAM_SYMBOLS = BITGET_MAJORS;
export const BINANCE_KLINE_SYMBOLS: VenueIds = { ...BINANCE_STREAMED, EURUSD: "eurusdt" };
const OKX_SPOT_INST_IDS: VenueIds = { BTCUSD: "BTC-USDT", ETHUSD: "ETH-USDT" };
const OKX_SWAP_INST_IDS: VenueIds = { BTCUSD: "BTC-USDT-SWAP", ETHUSD: "ETH-USDT-SWAP" };
export const OANDA_STREAM_INSTRUMENTS = OANDA_IDS;

export const BINANCE_REST_SYMBOLS: VenueIds = { ...BITGET_COINS, EURUSD: "EURUSDT" };
export const BITGET_REST_SYMBOLS = BITGET_COINS;
export const OANDA_REST_INSTRUMENTS = OANDA_IDS;

export const entryIn = (table: Readonly<Record<string, string>>, key: string): string | null =>
  Object.hasOwn(table, key) ? (table[key] as string) : null;

/** Returns the symbol's name in `table`, or null. Also finds an account's own spelling, such as BTCUSD.m. */
export const venueIdOf = (table: VenueIds, symbol: string): string | null => entryIn(table, instrumentOf(symbol).own);

export const hasBitgetTicker = (symbol: string) => venueIdOf(BITGET_TICKER_SYMBOLS, symbol) !== null;
export const bitgetSymbolOf = (symbol: string) => venueIdOf(BITGET_REST_SYMBOLS, symbol);
export const binanceTradeSymbolOf = (symbol: string) => venueIdOf(BINANCE_STREAMED, symbol);
export const binanceDepthSymbolOf = (symbol: string) => venueIdOf(BINANCE_STREAMED, symbol);
/** Returns the names under which the server may have recorded a market. The most likely name comes first. */
export function historySymbolCandidates(symbol: string): string[] {
  const { own } = instrumentOf(symbol);
  const id = binanceDepthSymbolOf(symbol)?.toUpperCase();
  return id ? [own, id] : [own];
}

export const okxInstId = (symbol: string, market: CryptoMarket) =>
  venueIdOf(market === "futures" ? OKX_SWAP_INST_IDS : OKX_SPOT_INST_IDS, symbol);

/** Returns true for the exchange id "bitget" and the connection id "crypto-bitget", also with "-demo" at the end. */
export const isBitgetExchange = (id: string): boolean => /^(crypto-)?bitget(-demo)?$/i.test(id.trim());
