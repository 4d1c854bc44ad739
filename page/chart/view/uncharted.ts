import { bitgetSymbolOf } from "../../feeds/catalogue";
import type { ChartPanelModel } from "../contract";

type Chart = Pick<ChartPanelModel, "cryptoBound" | "market" | "overlay">;

/** The chosen exchange can be traded on, but its candles of the symbol can't be had: waiting for them would never end. */
export const isUncharted = ({ cryptoBound, market, overlay }: Chart): boolean =>
  cryptoBound && !(market.supported && bitgetSymbolOf(overlay.symbol));
