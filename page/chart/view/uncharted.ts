import { bitgetSymbolOf } from "../../feeds/catalogue";
import { isLent } from "../../state/server/history-upload";
import type { ChartPanelModel } from "../contract";

type Chart = Pick<ChartPanelModel, "cryptoBound" | "market" | "overlay" | "isElsewhere">;

/** The chosen account can be traded on, but its candles can't be had here: waiting for them would never end. */
export const isUncharted = ({ cryptoBound, market, overlay, isElsewhere }: Chart): boolean =>
  cryptoBound ? !(market.supported && bitgetSymbolOf(overlay.symbol)) : isElsewhere && !isLent(overlay.timeframe);
