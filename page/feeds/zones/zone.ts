export type ZoneSide = "bid" | "ask" | "liq_long" | "liq_short";

/**
 * A narrow price range with a lot of money: either orders in the book (a wall), or positions that were liquidated
 * there.
 */
export interface LiquidityZone {
  kind: "book" | "liquidation";
  side: ZoneSide;
  priceLow: number;
  priceHigh: number;
  /** The average price, weighted by the money at each price. */
  price: number;
  notionalUsd: number;
  /** The number of buckets (price steps of equal size) in the zone. */
  buckets: number;
  /** The middle of the bucket with the most money. */
  peakPrice: number;
}
