import { useEffect, useState } from "react";
import { instrumentOf } from "../../state/accounts/symbols/instrument";
import type { SymbolListResult } from "../../state/accounts/symbols/read-symbols";
import { SymbolListsStore } from "../../state/accounts/symbols/symbol-lists";
import { positiveOrNull } from "../../state/numbers";
import type { Candle } from "../../state/types";
import { decimalsNeeded } from "../price-texts";
import type { PanelRefs } from "./panel-refs";

const BARS_READ = 300;

interface PricedData {
  symbol: string;
  barsTick: number;
  brokerConnId: string | null;
  /** The account's own name for the symbol. */
  viewSymbol: string;
}

/**
 * The decimals of the chart's prices: those that the symbol's name tells, or more when its bars have more, yet never more
 * than the account knows. Their number only grows, so that the axis doesn't jump.
 */
export function usePriceDigits(
  { barsRef, dataMetaRef, meansSinceRef }: PanelRefs,
  { symbol, barsTick, brokerConnId, viewSymbol }: PricedData,
): number {
  const most = SymbolListsStore(({ lists }) =>
    digitsOf(brokerConnId ? lists.get(brokerConnId) : undefined, viewSymbol),
  );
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
  const needed = Math.max(instrumentOf(symbol).digits, learned.symbol === symbol ? learned.decimals : 0);
  return Math.min(needed, most);
}

/** A list without details, as the server's is, says 0: that is true only of a price that moves by whole numbers. */
function digitsOf(list: SymbolListResult | undefined, symbol: string): number {
  const { digits = null, point = 0 } = list?.symbols.find(({ name }) => name === symbol) ?? {};
  return digits === 0 && point >= 1 ? 0 : (positiveOrNull(digits) ?? Number.POSITIVE_INFINITY);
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
