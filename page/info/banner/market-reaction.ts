import { isRecord } from "../../../src/page-api/is-record";
import { instrumentOf } from "../../state/accounts/symbols/instrument";
import { finiteOrNull, textOrNull } from "../../state/numbers";
import { apiClient } from "../../state/server/api-client";
import { formatChange } from "../../ui/format";
import type { BannerEvent } from "./banner-events";

/** How the price of a market has changed since an economic event, such as the release of an inflation rate. */
export interface MarketReaction {
  symbol: string;
  /** The price before the event (`vor`) and now (`jetzt`), each midway between bid and ask. */
  vor: number;
  jetzt: number;
  /** The price change in percent. */
  pct: number;
  hoch: number | null;
  tief: number | null;
  standIso: string | null;
}

export const MARKET_REACTION_POLL_MS = 15_000;
const REACTION_SYMBOL_LIMIT = 6;

/**
 * Returns the markets whose reaction is shown: first the event's markets, then the user's favourites. The event's
 * markets keep the names that the server gave them, because the server may not know the terminal's names.
 */
export function reactionSymbols(event: Pick<BannerEvent, "markets">, favourites: readonly string[]): string[] {
  const ownName = (symbol: string) => instrumentOf(symbol).own;
  const markets = event.markets.map((market) => (isPlain(market) ? market : ownName(market)));
  const affected = new Set(markets.map(ownName));
  const others = favourites.map(ownName).filter((name) => !affected.has(name));
  return [...new Set([...markets, ...others])].filter(isPlain).slice(0, REACTION_SYMBOL_LIMIT);
}

const isPlain = (name: string) => /^[A-Z0-9]{3,12}$/.test(name);

export async function fetchMarketReaction(releaseMs: number, symbols: readonly string[]): Promise<MarketReaction[]> {
  const query = `seit=${Math.round(releaseMs)}&symbole=${encodeURIComponent(symbols.join(","))}`;
  const answer = await apiClient.get(`/api/market/reaktion?${query}`);
  const list: unknown[] = isRecord(answer) && Array.isArray(answer.reaktionen) ? answer.reaktionen : [];
  return list.flatMap(readReaction);
}

function readReaction(value: unknown): MarketReaction[] {
  if (!isRecord(value)) return [];
  const [vor, jetzt, pct] = [finiteOrNull(value.vor), finiteOrNull(value.jetzt), finiteOrNull(value.pct)];
  if (typeof value.symbol !== "string" || vor === null || jetzt === null || pct === null) return [];
  const { symbol, hoch, tief, standIso } = value;
  return [
    { symbol, vor, jetzt, pct, hoch: finiteOrNull(hoch), tief: finiteOrNull(tief), standIso: textOrNull(standIso) },
  ];
}

/** Returns the direction of a price change. A change of less than `threshold` percent counts as neutral. */
export function reactionReading({ pct }: { pct?: number }, threshold = 0.15): "neutral" | "long" | "short" {
  if (pct === undefined || !Number.isFinite(pct) || Math.abs(pct) < threshold) return "neutral";
  return pct > 0 ? "long" : "short";
}

export const formatReactionPercent = (pct: number): string => formatChange(pct, Math.abs(pct) >= 10 ? 1 : 2);
