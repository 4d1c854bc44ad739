import { useEffect, useState } from "react";
import { notePublicPrices, priceDigits } from "../../state/accounts/symbols/price-digits";
import { SymbolListsStore } from "../../state/accounts/symbols/symbol-lists";
import type { Candle } from "../../state/types";
import type { PanelRefs } from "./panel-refs";

const BARS_READ = 100;

interface PricedData {
  symbol: string;
  barsTick: number;
  brokerConnId: string | null;
  /** The symbol's name at the account whose prices the chart shows. */
  viewSymbol: string;
}

/**
 * Returns the number of decimals of the chart's prices. If the account doesn't report it, it is calculated from the
 * prices of the bars.
 */
export function usePriceDigits(
  { barsRef, dataMetaRef, meansSinceRef }: PanelRefs,
  { symbol, barsTick, brokerConnId, viewSymbol }: PricedData,
): number {
  SymbolListsStore(({ lists }) => lists.get(brokerConnId ?? ""));
  const [, showAnew] = useState(0);
  useEffect(() => {
    if (barsTick === 0 || brokerConnId !== null || dataMetaRef.current?.symbol !== symbol) return;
    notePublicPrices(symbol, ...pricesBefore(barsRef.current, meansSinceRef.current));
    showAnew(priceDigits(symbol, null));
  }, [barsRef, dataMetaRef, symbol, barsTick, brokerConnId, meansSinceRef]);
  return priceDigits(viewSymbol, brokerConnId, barsRef.current.at(-1)?.close);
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
