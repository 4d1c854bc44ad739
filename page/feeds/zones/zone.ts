export type ZoneSide = "bid" | "ask" | "liq_long" | "liq_short";

/** A narrow band of prices where much money waits in the order book, or where many positions were liquidated. */
export interface LiquidityZone {
  kind: "book" | "liquidation";
  side: ZoneSide;
  priceLow: number;
  priceHigh: number;
  /** The centre, weighted by the money. */
  price: number;
  notionalUsd: number;
  /** Its width. */
  buckets: number;
  /** The middle of its strongest bucket. */
  peakPrice: number;
}
