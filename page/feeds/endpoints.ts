import { HOSTS } from "../../src/page-api/hosts";

/** The public addresses of the exchanges. The page contacts exchanges only at these addresses. */
export const BINANCE_STREAM_BASE = `wss://${HOSTS.binanceStream}/ws`;
export const BINANCE_REST_BASE = `https://${HOSTS.binanceRest}`;
export const BINANCE_DEPTH_URL = `${BINANCE_REST_BASE}/api/v3/depth`;
export const BITGET_PUBLIC_WS = `wss://${HOSTS.bitgetStream}/v2/ws/public`;
export const BITGET_REST_BASE = `https://${HOSTS.bitgetRest}`;
export const OKX_PUBLIC_WS = `wss://${HOSTS.okxStream}/ws/v5/public`;
const OKX_REST_BASE = `https://${HOSTS.okxRest}`;
export const OKX_INSTRUMENTS_URL = `${OKX_REST_BASE}/api/v5/public/instruments?instType=SWAP`;
export const OKX_BOOK_URL = `${OKX_REST_BASE}/api/v5/market/books`;
