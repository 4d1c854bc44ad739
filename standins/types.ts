import type { IncomingMessage, ServerResponse } from "node:http";
import type { Duplex } from "node:stream";

/** The world's time: real by default; a test may set it, stop it or let it run faster. */
export interface Clock {
  now(): number;
  set(ms: number): void;
  /** 0 stands still, 1 is real time. */
  speed(factor: number): void;
  /** Calls back every `ms` of world time; answers the function that ends it. */
  every(ms: number, callback: () => void): () => void;
}

export interface Instrument {
  name: string;
  description: string;
  kind: "forex" | "metal" | "index" | "crypto";
  digits: number;
  point: number;
  contractSize: number;
  /** The currency that profit is counted in before conversion. */
  quoteCurrency: string;
}

export interface MarketQuote {
  bid: number;
  ask: number;
  last: number;
  /** ms */
  time: number;
}

/** [open time in seconds, open, high, low, close, volume] */
export type Bar = [number, number, number, number, number, number];

/** The one source of prices: charts, accounts and exchanges all read it, so they agree. Same seed, same world. */
export interface Market {
  readonly seed: number;
  readonly instruments: readonly Instrument[];
  instrument(name: string): Instrument | undefined;
  /** Undefined for an unknown name; a closed market answers its last quote. */
  quote(name: string, at?: number): MarketQuote | undefined;
  isOpen(name: string, at?: number): boolean;
  /** The newest `count` bars that open at or before `to` (ms; now when absent), ascending, the running one included. */
  bars(name: string, timeframe: string, count: number, to?: number): Bar[];
  /** Quotes as they change while the market is open. */
  onTick(name: string, callback: (quote: MarketQuote) => void): () => void;
}

/** One part of the outside world behind the world's single https port, chosen by host name. */
export interface HostHandler {
  readonly hosts: readonly string[];
  request(request: IncomingMessage, response: ServerResponse): void | Promise<void>;
  upgrade?(request: IncomingMessage, socket: Duplex, head: Buffer): void;
}
