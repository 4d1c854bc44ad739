import type { IndicatorContext } from "../../feeds/maths/study";
import { fetchOlderCandles } from "../../feeds/rest/candles";
import type { Candle } from "../../state/types";

/** Where the bars of a chart come from, once it is known that they can be asked for. */
export type Market = IndicatorContext & { quelle: NonNullable<IndicatorContext["quelle"]> };

export const marketOf = (context: IndicatorContext | null): Market | null =>
  context?.quelle ? { ...context, quelle: context.quelle } : null;

export const marketKey = ({ quelle, marktTyp, symbol }: Market): string => [quelle, marktTyp ?? "", symbol].join(":");

const TIMEOUT_MS = 15_000;

/** Ascending; none where the market's history begins. A source that doesn't answer is a failure. */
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
