import type { IndicatorContext } from "../../feeds/maths/study";
import { fetchOlderCandles } from "../../feeds/rest/candles";
import { timeframeSeconds } from "../../state/prices/timeframes";
import type { Candle } from "../../state/types";
import { worldTime } from "../../state/when";

/** The context of a chart whose bars come from a source that can be asked for older candles. */
export type Market = IndicatorContext & { quelle: NonNullable<IndicatorContext["quelle"]> };

export const marketOf = (context: IndicatorContext | null): Market | null =>
  context?.quelle ? { ...context, quelle: context.quelle } : null;

export const marketKey = ({ quelle, marktTyp, symbol }: Market): string => [quelle, marktTyp ?? "", symbol].join(":");

const TIMEOUT_MS = 15_000;

/** Returns candles before `beforeMs`, the oldest first, or an empty list if there are none. Throws on failure. */
export async function candlesBefore(
  { symbol, quelle, marktTyp }: Market,
  timeframe: string,
  beforeMs: number,
  count = 1000,
): Promise<Candle[]> {
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  const market = marktTyp ?? undefined;
  const candles = await fetchOlderCandles(symbol, timeframe, quelle, beforeMs, count, signal, market);
  if (!candles) throw new Error(`No ${timeframe} candles of ${symbol} from ${quelle}`);
  return candles.sort((a, b) => a.time - b.time);
}

/** Returns all candles since `from` (in seconds). Sends several requests if one answer doesn't contain them all. */
export async function candlesSince(market: Market, timeframe: string, from: number): Promise<Candle[]> {
  let candles: Candle[] = [];
  let reached = worldTime() / 1000;
  while (reached > from) {
    const count = Math.ceil((reached - from) / timeframeSeconds(timeframe)) + 1;
    const before = reached;
    const older = (await candlesBefore(market, timeframe, before * 1000, count)).filter(({ time }) => time < before);
    if (!older[0]) break;
    candles = [...older, ...candles];
    reached = older[0].time;
  }
  return candles;
}
