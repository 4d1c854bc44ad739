import { bitgetSymbolOf, isBitgetExchange } from "../../feeds/catalogue";
import { isLent } from "../../state/accounts/history-upload";
import type { Connection } from "../../state/types";
import type { ChartPanelModel } from "../contract";

type Chart = Pick<ChartPanelModel, "cryptoBound" | "market" | "overlay" | "isElsewhere">;

/** The chosen account can be traded on, but its candles can't be had here: waiting for them would never end. */
export const isUncharted = ({ cryptoBound, market, overlay, isElsewhere }: Chart): boolean =>
  !isServed({ isExchange: cryptoBound, isBitget: market.supported, isElsewhere }, overlay.symbol, overlay.timeframe);

/** Whether a chart could show the symbol from this connection, which lists it. */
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

/** Of the exchanges only Bitget's candles can be had, for some coins, and of an account elsewhere those that are lent. */
const isServed = ({ isExchange, isBitget, isElsewhere }: Source, symbol: string, timeframe: string): boolean =>
  isExchange ? isBitget && bitgetSymbolOf(symbol) !== null : !isElsewhere || isLent(timeframe);
