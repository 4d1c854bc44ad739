import { apiClient } from "./api-client";

const enc = encodeURIComponent;
const ms = (time: number) => Math.floor(time);

export interface BookFrame {
  ts: number;
  mid?: number;
  /** The bids, each as [price, quantity]. */
  b: [number, number][];
  /** The asks, each as [price, quantity]. */
  a: [number, number][];
}

export interface BookFramesAnswer {
  ok?: boolean;
  frames: BookFrame[];
  quellenJeTs?: { ts: number; quellen: string[] }[];
}

export interface RecordedTrade {
  ts: number;
  p: number;
  v: number;
  side: "buy" | "sell";
}

export interface RecordedLiquidation {
  instId: string;
  ts: number;
  price: number;
  side: string;
  notionalUsdt: number;
}

/** Reads market data that the server has recorded. All times are in ms. */
export const marketHistoryApi = {
  orderbookBands: (symbol: string, resolution: string, from: number, to: number, signal?: AbortSignal) =>
    apiClient.get<BookFramesAnswer>(bandsPath(symbol, resolution, from, to), signal),
  orderbookBandsQuelle: (
    symbol: string,
    resolution: string,
    from: number,
    to: number,
    source: string,
    signal?: AbortSignal,
  ) => apiClient.get<BookFramesAnswer>(`${bandsPath(symbol, resolution, from, to)}&source=${source}`, signal),
  gesamtbuchLive: <T = unknown>(symbol: string, signal?: AbortSignal) =>
    apiClient.get<T>(`/api/market/live/gesamtbuch?symbol=${enc(symbol)}`, signal),
  orderbook: (symbol: string, source: string, from: number, to: number, signal?: AbortSignal) =>
    apiClient.get<BookFramesAnswer>(
      `/api/market/history/orderbook?symbol=${enc(symbol)}&source=${source}&from=${ms(from)}&to=${ms(to)}`,
      signal,
    ),
  trades: (symbol: string, source: string, from: number, to: number, limit = 10_000, signal?: AbortSignal) =>
    apiClient.get<{ ok?: boolean; trades: RecordedTrade[] }>(
      `/api/market/history/trades?symbol=${enc(symbol)}&source=${source}&from=${ms(from)}&to=${ms(to)}` +
        `&limit=${Math.max(1, Math.floor(limit))}`,
      signal,
    ),
  liquidations: (symbol: string, from: number, to: number, signal?: AbortSignal) =>
    apiClient.get<{ ok?: boolean; events: RecordedLiquidation[]; truncated?: boolean }>(
      `/api/market/history/liquidations?symbol=${enc(symbol)}&from=${ms(from)}&to=${ms(to)}`,
      signal,
    ),
};

const bandsPath = (symbol: string, resolution: string, from: number, to: number) =>
  `/api/market/history/orderbook-bands?symbol=${enc(symbol)}&resolution=${resolution}&from=${ms(from)}&to=${ms(to)}`;
