/** Set by the build. True if the program talks to simulated servers on this computer, false in packaged programs. */
declare const __LOCAL_WORLD__: boolean;

/** The exchanges whose public market data the page requests directly. The page can't connect to any other exchange. */
const FEED_EXCHANGES = ["binance", "bitget", "okx"] as const;
export type FeedExchange = (typeof FEED_EXCHANGES)[number];

interface Hosts extends Readonly<Record<`${FeedExchange}${"Rest" | "Stream"}`, string>> {
  /** Domains of the product and its maker, each used alone and with the subdomains www, app, bridge and updates. */
  readonly productDomain: string;
  readonly makerDomain: string;
}

const REAL: Hosts = {
  productDomain: "kestrova.example",
  makerDomain: "brantel.example",
  binanceRest: "api.binance.com",
  binanceStream: "stream.binance.com",
  bitgetRest: "api.bitget.com",
  bitgetStream: "ws.bitget.com",
  okxRest: "www.okx.com",
  okxStream: "ws.okx.com",
};

/** These names don't exist on the internet. The program connects them to the simulated servers on this computer. */
const LOCAL: Hosts = {
  productDomain: "kestrova.test",
  makerDomain: "brantel.test",
  binanceRest: "binance.test",
  binanceStream: "binance.test",
  bitgetRest: "bitget.test",
  bitgetStream: "bitget.test",
  okxRest: "okx.test",
  okxStream: "okx.test",
};

export const HOSTS: Hosts = __LOCAL_WORLD__ ? LOCAL : REAL;

const webHostsOf = (domain: string) => [domain, `www.${domain}`, `app.${domain}`];

export const SERVER_HOSTS: readonly string[] = [...webHostsOf(HOSTS.productDomain), ...webHostsOf(HOSTS.makerDomain)];
export const SERVER_ORIGINS: readonly string[] = SERVER_HOSTS.map((host) => `https://${host}`);
export const DEFAULT_SERVER_ORIGIN = `https://${HOSTS.productDomain}`;

/** The hosts of `FEED_EXCHANGES`. */
export const EXCHANGE_HOSTS = {
  rest: FEED_EXCHANGES.map((exchange) => HOSTS[`${exchange}Rest`]),
  streams: FEED_EXCHANGES.map((exchange) => HOSTS[`${exchange}Stream`]),
};

/** The server issues bridge keys only to requests that carry this value as X-Requested-With. */
export const KEY_REQUEST_MARKER = "BrantelTerminal";

/** The whale-alarm service on this computer. Plain HTTP is safe here, because the requests never leave the computer. */
export const WHALE_SERVICE_ORIGIN = "http://127.0.0.1:8791";
/** The block explorer that shows the wallets of the whale alarm. */
export const EXPLORER_HOST = "etherscan.io";
