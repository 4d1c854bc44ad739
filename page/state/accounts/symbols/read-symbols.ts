import { recordsOf } from "../../../../src/page-api/is-record";
import { textOrNull } from "../../numbers";
import { normalizeTicks } from "../../prices/ticks-normalize";
import { soonOrFailed } from "../../server/api-client";
import { bridgeApi, idOfBridgeData } from "../../server/bridge-routes";
import { cryptoTradeApi } from "../../server/crypto-routes";
import type { BrokerSymbol } from "../../types";
import {
  cryptoDisplaySymbols,
  exchangeOfConnection,
  hasCryptoCatalogue,
  isCryptoConnectionId,
  setCryptoCatalogue,
} from "./crypto-catalogue";

export const CRYPTO_SYMBOLS_TIMEOUT_MS = 20_000;

export interface SymbolListResult {
  symbols: BrokerSymbol[];
  /** True if the list may be incomplete. */
  truncated: boolean;
  /** "veraltet" means that the load was cancelled. If you still need the list, request it again. */
  error: null | "no_symbols" | "veraltet";
}

/** Loads all symbols that the connection offers. Never rejects: a failure is returned in `error`. */
export function readSymbols(connectionId: string, cancelled: AbortSignal): Promise<SymbolListResult> {
  return isCryptoConnectionId(connectionId) ? readCryptoSymbols(connectionId, cancelled) : readMtSymbols(connectionId);
}

export const placeholderSymbol = (name: string): BrokerSymbol => ({
  name,
  description: name,
  path: "",
  digits: null,
  spread: 0,
  trade_mode: 4,
  base: "",
  profit: "",
  visible: true,
});

async function readMtSymbols(connectionId: string): Promise<SymbolListResult> {
  try {
    const answer = await window.terminal?.bridge?.symbols({ connection_id: connectionId });
    const { symbols: listed, truncated } = (answer?.ok === true ? answer.result : {}) as Record<string, unknown>;
    const symbols = recordsOf(listed).flatMap(withReadableTexts);
    if (symbols.length > 0) return { symbols, truncated: Boolean(truncated), error: null };
  } catch {
    // Ignore the error, and ask the server instead: it may know the account's symbols.
  }
  try {
    const { connections } = await bridgeApi.data();
    const entry = connections?.find((connection) => idOfBridgeData(connection) === connectionId);
    const symbols = [...normalizeTicks(entry?.ticks).keys()].map(placeholderSymbol);
    if (symbols.length > 0) return { symbols, truncated: true, error: null };
  } catch {
    // Ignore the error, because a list that couldn't be loaded is requested again later.
  }
  return { symbols: [], truncated: false, error: "no_symbols" };
}

/** Replaces invalid texts, which would break charts and searches. Returns an empty list for a symbol without a name. */
function withReadableTexts(symbol: Record<string, unknown>): BrokerSymbol[] {
  const { name, description, path, base, profit } = symbol;
  if (!isName(name)) return [];
  const texts = {
    name,
    description: textOrNull(description) ?? name,
    path: textOrNull(path) ?? "",
    base: textOrNull(base) ?? "",
    profit: textOrNull(profit) ?? "",
  };
  return [{ ...(symbol as unknown as BrokerSymbol), ...texts }];
}

async function readCryptoSymbols(connectionId: string, cancelled: AbortSignal): Promise<SymbolListResult> {
  const exchange = exchangeOfConnection(connectionId) ?? undefined;
  let answer: unknown;
  try {
    answer = await soonOrFailed(cryptoTradeApi.symbols(exchange), CRYPTO_SYMBOLS_TIMEOUT_MS);
  } catch {
    // Ignore the error, because a list that couldn't be loaded is requested again later.
  }
  if (cancelled.aborted) return { symbols: [], truncated: true, error: "veraltet" };
  const { spot, futures, unvollstaendig } = (answer ?? {}) as Record<string, unknown>;
  const complete = isNameList(spot) && isNameList(futures) && unvollstaendig !== true;
  const [spotNames, futuresNames] = [namesIn(spot), namesIn(futures)];
  const hasNames = spotNames.length + futuresNames.length > 0;
  // After a failed request, keep the pairs that are already known.
  if (hasNames || complete || !hasCryptoCatalogue(exchange))
    setCryptoCatalogue(spotNames, futuresNames, exchange, complete);
  if (!hasNames) return { symbols: [], truncated: !complete, error: complete ? null : "no_symbols" };
  return { symbols: cryptoDisplaySymbols(exchange).map(placeholderSymbol), truncated: !complete, error: null };
}

const isName = (value: unknown): value is string => typeof value === "string" && value.trim() !== "";
const isNameList = (value: unknown): value is string[] => Array.isArray(value) && value.every(isName);
const namesIn = (value: unknown): string[] => (Array.isArray(value) ? value.filter(isName) : []);
