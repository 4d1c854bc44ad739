export interface Exchange {
  name: string;
  needsPassphrase?: boolean;
  /** True if accounts at this exchange can be shown, but not traded. */
  noTrading?: boolean;
}

export const EXCHANGES: Record<string, Exchange> = {
  bitget: { name: "Bitget", needsPassphrase: true },
  "bitget-demo": { name: "Bitget Demo", needsPassphrase: true },
  binance: { name: "Binance" },
  bybit: { name: "Bybit" },
  okx: { name: "OKX", needsPassphrase: true },
  kraken: { name: "Kraken" },
  coinbase: { name: "Coinbase", noTrading: true },
  kucoin: { name: "KuCoin", needsPassphrase: true },
};

/** Exchanges that the server reaches through a general library. The terminal marks them as untested. */
export const COMMUNITY =
  "ascendex bingx bitfinex bitflyer bithumb bitmart bitmex bitrue bitso bitstamp bitvavo blofin btcmarkets coinex coinone cryptocom delta deribit digifinex exmo gate gemini hashkey hitbtc htx hyperliquid indodax lbank luno mexc oxfun paymium phemex poloniex probit tokocrypto upbit whitebit woo xt zaif".split(
    " ",
  );

export const nameOf = (exchange: string) =>
  EXCHANGES[exchange]?.name ?? exchange.charAt(0).toUpperCase() + exchange.slice(1);

export const isCommunity = (exchange: string) => !(exchange in EXCHANGES);
