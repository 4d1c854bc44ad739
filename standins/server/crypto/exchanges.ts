export interface Exchange {
  name: string;
  needsPassphrase?: boolean;
  /** Can only be shown. */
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

/** Reached through a common connector that the maker has not tested himself. */
export const COMMUNITY =
  "ascendex bingx bitfinex bitflyer bithumb bitmart bitmex bitrue bitso bitstamp bitvavo blofin btcmarkets coinex coinone cryptocom delta deribit digifinex exmo gate gemini hashkey hitbtc htx hyperliquid indodax lbank luno mexc oxfun paymium phemex poloniex probit tokocrypto upbit whitebit woo xt zaif".split(
    " ",
  );

export const nameOf = (exchange: string) =>
  EXCHANGES[exchange]?.name ?? exchange.charAt(0).toUpperCase() + exchange.slice(1);

export const isCommunity = (exchange: string) => !(exchange in EXCHANGES);
