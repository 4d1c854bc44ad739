import { useEffect, useState } from "react";
import type { Candle } from "../../state/types";
import { symbolDigits } from "../../trading/metatrader/symbol-maths";
import { decimalsNeeded } from "../price-texts";
import type { PanelRefs } from "./panel-refs";

const BARS_READ = 300;

/**
 * The decimals of the chart's prices: those that the symbol's name tells, or more when its bars have more. Their number
 * only grows, so that the axis doesn't jump.
 */
export function usePriceDigits(
  { barsRef, dataMetaRef, meansSinceRef }: PanelRefs,
  symbol: string,
  barsTick: number,
): number {
  const [learned, setLearned] = useState({ symbol, decimals: 0 });
  useEffect(() => {
    if (barsTick === 0 || dataMetaRef.current?.symbol !== symbol) return;
    const prices = pricesBefore(barsRef.current, meansSinceRef.current);
    setLearned((last) => {
      const known = last.symbol === symbol ? last.decimals : 0;
      const decimals = decimalsNeeded(prices, known);
      return decimals === last.decimals && last.symbol === symbol ? last : { symbol, decimals };
    });
  }, [barsRef, dataMetaRef, symbol, barsTick, meansSinceRef]);
  return Math.max(symbolDigits(symbol), learned.symbol === symbol ? learned.decimals : 0);
}

function pricesBefore(bars: readonly Candle[], time: number): number[] {
  const prices: number[] = [];
  for (let at = bars.length - 1, read = 0; at >= 0 && read < BARS_READ; at--) {
    const { time: start, open, high, low, close } = bars[at] as Candle;
    if (start >= time) continue;
    prices.push(open, high, low, close);
    read++;
  }
  return prices;
}
