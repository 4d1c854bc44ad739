import type { IncomingMessage, ServerResponse } from "node:http";
import type { Duplex } from "node:stream";

/** By how many hours a broker's clock runs ahead of UTC; most have their day end when New York closes, at 17:00 there. */
export type BrokerClock = number | "newYorkClose";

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
  kind: "forex" | "metal" | "index" | "energy" | "crypto";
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
  /** Undefined for an unknown name; a closed market answers its last quote. */
  quote(name: string, at?: number): MarketQuote | undefined;
  isOpen(name: string, at?: number): boolean;
  /**
   * The newest `count` bars that open at or before `to` (ms; now when absent), ascending, the running one included.
   * With a `clock` the bars are those of a broker who keeps it: days and weeks begin at his midnight and the times are
   * his; `to` stays in UTC.
   */
  bars(name: string, timeframe: string, count: number, to?: number, clock?: BrokerClock): Bar[];
  /** Quotes as they change while the market is open. */
  onTick(name: string, callback: (quote: MarketQuote) => void): () => void;
  /** Moves the price by this much at once, for tests that need it to cross a level; it wanders on from there. */
  move(name: string, by: number): void;
  /** Closes the market of this instrument out of turn, or lets it open again: its price stands still meanwhile. */
  halt(name: string, halted: boolean): void;
}

/** One part of the outside world behind the world's single https port, chosen by host name. */
export interface HostHandler {
  readonly hosts: readonly string[];
  request(request: IncomingMessage, response: ServerResponse): void | Promise<void>;
  upgrade?(request: IncomingMessage, socket: Duplex, head: Buffer): void;
}

/** The environment that leads a host process, its shell and its bridge program to a running world. */
export interface WorldEnv {
  /** The https and wss port on 127.0.0.1 that plays every `*.test` host. */
  KESTROVA_WORLD_PORT: string;
  /** PEM file with the world's certificate, for Node clients. */
  KESTROVA_WORLD_CA: string;
  /** For Chromium's `--ignore-certificate-errors-spki-list`. */
  KESTROVA_WORLD_SPKI: string;
  /** The demo user's session cookie ("name=value") for the shell's cookie store; absent when nobody is signed in. */
  KESTROVA_WORLD_SESSION?: string;
  /** The bridge program, the Node.js that runs it, and the port on which it finds the world's accounts. */
  BRANTEL_BRIDGE_PATH: string;
  KESTROVA_LOCAL_NODE: string;
  KESTROVA_BRIDGE_WORLD_PORT: string;
  [more: string]: string | undefined;
}
