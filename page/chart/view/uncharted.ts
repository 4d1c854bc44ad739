import { bitgetSymbolOf, isBitgetExchange } from "../../feeds/catalogue";
import { isUploaded } from "../../state/accounts/history-upload";
import type { Connection } from "../../state/types";
import type { ChartPanelModel } from "../contract";

type Chart = Pick<ChartPanelModel, "cryptoBound" | "market" | "overlay" | "isElsewhere">;

/**
 * Returns true if the chart can't get candles from the chosen account. The chart must say so instead of waiting
 * forever.
 */
export const isUncharted = ({ cryptoBound, market, overlay, isElsewhere }: Chart): boolean =>
  !isServed({ isExchange: cryptoBound, isBitget: market.supported, isElsewhere }, overlay.symbol, overlay.timeframe);

/**
 * Returns true if a chart can get a symbol's candles from this connection. Call this only if the connection has the
 * symbol.
 */
export const hasCandles = ({ id, platform, local }: Connection, symbol: string, timeframe: string): boolean =>
  isServed(
    { isExchange: platform === "crypto", isBitget: isBitgetExchange(id), isElsewhere: !local },
    symbol,
    timeframe,
  );

interface Source {
  isExchange: boolean;
  isBitget: boolean;
  isElsewhere: boolean;
}

/**
 * Returns true if the terminal can load candles of this symbol and timeframe from the source. Of the exchanges, only
 * Bitget provides candles, and only for some coins. For an account on another computer, the server provides candles,
 * but not in all timeframes.
 */
const isServed = ({ isExchange, isBitget, isElsewhere }: Source, symbol: string, timeframe: string): boolean =>
  isExchange ? isBitget && bitgetSymbolOf(symbol) !== null : !isElsewhere || isUploaded(timeframe);
