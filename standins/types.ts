import type { IncomingMessage, ServerResponse } from "node:http";
import type { Duplex } from "node:stream";

/**
 * How many hours a broker's clock is ahead of UTC. "newYorkClose" is usual for brokers: their midnight is always at
 * 17:00 in New York, in summer and in winter.
 */
export type BrokerClock = number | "newYorkClose";

/** The time of the simulated world. It is the real time, unless a test sets it, stops it or changes its speed. */
export interface Clock {
  now(): number;
  set(ms: number): void;
  /** Sets how fast the time runs: 0 stops the clock, 1 is real time. */
  speed(factor: number): void;
  /** Calls `callback` every `ms` milliseconds of simulated time. Returns a function that stops the timer. */
  every(ms: number, callback: () => void): () => void;
}

export interface Instrument {
  name: string;
  description: string;
  kind: "forex" | "metal" | "index" | "share" | "energy" | "crypto";
  digits: number;
  point: number;
  contractSize: number;
  /** The currency in which profits are calculated before they are converted to the account's currency. */
  quoteCurrency: string;
}

export interface MarketQuote {
  bid: number;
  ask: number;
  last: number;
  /** The time of the quote, in ms. */
  time: number;
}

/** [open time in seconds, open, high, low, close, volume] */
export type Bar = [number, number, number, number, number, number];

/**
 * The simulated market. Charts, accounts and exchanges all read their prices here, so they agree. The same seed gives
 * the same prices.
 */
export interface Market {
  readonly seed: number;
  readonly instruments: readonly Instrument[];
  /** Returns undefined for an unknown name. While the market is closed, returns its last quote. */
  quote(name: string, at?: number): MarketQuote | undefined;
  isOpen(name: string, at?: number): boolean;
  /**
   * Returns the newest `count` bars that open at or before `to`, oldest first, including the unfinished bar. `to` is in
   * ms UTC; default: now. With `clock`, days and weeks begin at the broker's midnight, and the bars' times are in the
   * broker's time.
   */
  bars(name: string, timeframe: string, count: number, to?: number, clock?: BrokerClock): Bar[];
  /** Calls `callback` with every new quote while the market is open. Returns a function that ends the subscription. */
  onTick(name: string, callback: (quote: MarketQuote) => void): () => void;
  /**
   * Adds `by` to the price at once, so that a test can make the price cross a level. Later prices start from the new
   * one.
   */
  move(name: string, by: number): void;
  /** Halts the trading of an instrument, or resumes it. The price doesn't change while trading is halted. */
  halt(name: string, halted: boolean): void;
}

/** Simulates the servers behind some host names. All of them share one https port, and each request names its host. */
export interface HostHandler {
  readonly hosts: readonly string[];
  request(request: IncomingMessage, response: ServerResponse): void | Promise<void>;
  upgrade?(request: IncomingMessage, socket: Duplex, head: Buffer): void;
}

/** The environment variables that connect the terminal and its bridge program to a running simulated world. */
export interface WorldEnv {
  /** The port on 127.0.0.1 that serves all simulated hosts, over https and wss. */
  KESTROVA_WORLD_PORT: string;
  /** The path of a PEM file with the certificate of the simulated hosts, for clients in Node.js. */
  KESTROVA_WORLD_CA: string;
  /** The hash of the certificate's public key, for Chromium's `--ignore-certificate-errors-spki-list`. */
  KESTROVA_WORLD_SPKI: string;
  /** The demo user's session cookie ("name=value") for the terminal. Missing if nobody is signed in. */
  KESTROVA_WORLD_SESSION?: string;
  /**
   * The path of the bridge program, the Node.js binary that runs it, and the port where it reaches the simulated
   * accounts.
   */
  BRANTEL_BRIDGE_PATH: string;
  KESTROVA_LOCAL_NODE: string;
  KESTROVA_BRIDGE_WORLD_PORT: string;
  [more: string]: string | undefined;
}
