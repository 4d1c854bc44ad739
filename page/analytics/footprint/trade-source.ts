import { binanceTradeSymbolOf, bitgetSymbolOf } from "../../feeds/catalogue";

/** The exchanges whose trades can be shown as a footprint. */
export type TradeSource = "bitget" | "binance";

/** Returns the exchange whose trades match a chart's candles. Null if these trades aren't public, as with a broker. */
export function footprintTradeSource(chartSource: string, symbol: string): TradeSource | null {
  if (chartSource === "bitget" && bitgetSymbolOf(symbol)) return "bitget";
  return chartSource === "binance" && binanceTradeSymbolOf(symbol) ? "binance" : null;
}
