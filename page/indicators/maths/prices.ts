import type { Column, Study } from "../../feeds/maths/study";
import type { Candle } from "../../state/types";
import type { PriceSource } from "../indicator-options";

const PRICES: Readonly<Record<PriceSource, (bar: Candle) => number>> = {
  close: (bar) => bar.close,
  open: (bar) => bar.open,
  high: (bar) => bar.high,
  low: (bar) => bar.low,
  hl2: (bar) => (bar.high + bar.low) / 2,
  hlc3: (bar) => (bar.high + bar.low + bar.close) / 3,
  ohlc4: (bar) => (bar.open + bar.high + bar.low + bar.close) / 4,
};

export const priceOf = (study: Study, source: PriceSource): Column => study.price(PRICES[source]);
