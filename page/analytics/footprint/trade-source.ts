import { binanceTradeSymbolOf, bitgetSymbolOf } from "../../feeds/catalogue";

/** The exchanges whose trades make a chart's footprint. */
export type TradeSource = "bitget" | "binance";

/** The trades that belong to a chart's candles; null where no open feed has them, as with an account's own prices. */
export function footprintTradeSource(chartSource: string, symbol: string): TradeSource | null {
  if (chartSource === "bitget" && bitgetSymbolOf(symbol)) return "bitget";
  return chartSource === "binance" && binanceTradeSymbolOf(symbol) ? "binance" : null;
}
