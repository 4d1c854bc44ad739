import { normalizeTicks } from "../prices/ticks-normalize";
import { bridgeApi, idOfBridgeData } from "../server/bridge-routes";
import { cryptoTradeApi } from "../server/crypto-routes";
import type { BrokerSymbol } from "../types";
import {
  clearCryptoCatalogue,
  cryptoDisplaySymbols,
  exchangeOfConnection,
  isCryptoConnectionId,
  setCryptoCatalogue,
} from "./crypto-catalogue";

export const CRYPTO_SYMBOLS_TIMEOUT_MS = 20_000;

export interface SymbolListResult {
  symbols: BrokerSymbol[];
  /** The list may be incomplete. */
  truncated: boolean;
  /** "veraltet": the load was cancelled, ask again if you still need it. */
  error: null | "no_symbols" | "veraltet";
}

/** Every symbol the connection offers; a failure is a result with an error. */
export function loadSymbols(connectionId: string): Promise<SymbolListResult> {
  return isCryptoConnectionId(connectionId) ? loadCryptoSymbols(connectionId) : loadMtSymbols(connectionId);
}

export const placeholderSymbol = (name: string): BrokerSymbol => ({
  name,
  description: name,
  path: "",
  digits: 0,
  spread: 0,
  trade_mode: 4,
  base: "",
  profit: "",
  visible: true,
});

async function loadMtSymbols(connectionId: string): Promise<SymbolListResult> {
  try {
    const answer = await window.terminal?.bridge?.symbols({ connection_id: connectionId });
    const { symbols, truncated } = (answer?.ok === true ? answer.result : {}) as {
      symbols?: BrokerSymbol[];
      truncated?: unknown;
    };
    if (symbols && symbols.length > 0) return { symbols, truncated: Boolean(truncated), error: null };
  } catch {
    // The server may know the account.
  }
  try {
    const { connections } = await bridgeApi.data();
    const entry = connections?.find((connection) => idOfBridgeData(connection) === connectionId);
    const symbols = [...normalizeTicks(entry?.ticks).keys()].map(placeholderSymbol);
    if (symbols.length > 0) return { symbols, truncated: true, error: null };
  } catch {
    // Nobody knows it.
  }
  return { symbols: [], truncated: false, error: "no_symbols" };
}

interface CryptoLoad {
  result: Promise<SymbolListResult>;
  cancel(): void;
}

/** One load per exchange connection at a time; later callers share it. */
const running = new Map<string, CryptoLoad>();

export function cancelSymbolLoad(connectionId: string): boolean {
  const load = running.get(connectionId);
  load?.cancel();
  return load !== undefined;
}

export function cancelAllSymbolLoads(): number {
  const loads = [...running.values()];
  for (const load of loads) load.cancel();
  return loads.length;
}

function loadCryptoSymbols(connectionId: string): Promise<SymbolListResult> {
  const shared = running.get(connectionId);
  if (shared) return shared.result;
  const exchange = exchangeOfConnection(connectionId) ?? undefined;
  clearCryptoCatalogue(exchange);

  let settle: (result: SymbolListResult) => void = () => {};
  const result = new Promise<SymbolListResult>((resolve) => {
    settle = resolve;
  });
  const load: CryptoLoad = { result, cancel: () => end({ symbols: [], truncated: true, error: "veraltet" }) };
  // The first to end the load decides; an answer after that must not touch the catalogue.
  const end = (outcome: SymbolListResult) => {
    if (running.get(connectionId) !== load) return;
    running.delete(connectionId);
    clearTimeout(timer);
    settle(outcome);
  };
  const fail = () => {
    if (running.get(connectionId) !== load) return;
    setCryptoCatalogue([], [], exchange, false);
    end({ symbols: [], truncated: true, error: "no_symbols" });
  };
  const timer = setTimeout(fail, CRYPTO_SYMBOLS_TIMEOUT_MS);
  running.set(connectionId, load);
  cryptoTradeApi.symbols(exchange).then((answer) => {
    if (running.get(connectionId) === load) end(takeCatalogue(answer, exchange));
  }, fail);
  return result;
}

function takeCatalogue(answer: unknown, exchange: string | undefined): SymbolListResult {
  const { spot, futures, unvollstaendig } = (answer ?? {}) as Record<string, unknown>;
  const complete = isNameList(spot) && isNameList(futures) && unvollstaendig !== true;
  const [spotNames, futuresNames] = [namesIn(spot), namesIn(futures)];
  setCryptoCatalogue(spotNames, futuresNames, exchange, complete);
  if (spotNames.length + futuresNames.length > 0)
    return { symbols: cryptoDisplaySymbols(exchange).map(placeholderSymbol), truncated: !complete, error: null };
  return { symbols: [], truncated: !complete, error: complete ? null : "no_symbols" };
}

const isName = (value: unknown): value is string => typeof value === "string" && value.trim() !== "";
const isNameList = (value: unknown): value is string[] => Array.isArray(value) && value.every(isName);
const namesIn = (value: unknown): string[] => (Array.isArray(value) ? value.filter(isName) : []);
