import { tidy } from "./amounts";

export interface SpotFill {
  symbol: string;
  side: "buy" | "sell";
  price: number;
  baseAmount: number;
  quoteCost: number;
  feeCost: number;
  feeCurrency: "base" | "quote";
  /** The time of the fill, in ms. */
  time: number;
}

export interface SpotTrade {
  symbol: string;
  coin: string;
  side: "buy" | "sell";
  size: number;
  price: number;
  feeRate: number;
  /** The time of the trade, in ms. */
  at: number;
}

/** The coins of a spot account, and all fills that changed them, oldest first. */
export class SpotBook {
  /** The amount of each coin, including the part that waiting orders reserve. */
  readonly coins = new Map<string, number>();
  readonly fills: SpotFill[] = [];

  constructor(usdt: number) {
    this.coins.set("USDT", usdt);
  }

  /**
   * Books a trade. The fee is subtracted from the received currency: from the coins of a buy, or the dollars of a sale.
   */
  fill({ symbol, coin, side, size, price, feeRate, at }: SpotTrade): void {
    const quoteCost = tidy(size * price);
    const buys = side === "buy";
    const feeCost = tidy((buys ? size : quoteCost) * feeRate);
    this.add(coin, buys ? size - feeCost : -size);
    this.add("USDT", buys ? -quoteCost : quoteCost - feeCost);
    const feeCurrency = buys ? "base" : "quote";
    this.fills.push({ symbol, side, price, baseAmount: size, quoteCost, feeCost, feeCurrency, time: at });
  }

  amountOf(coin: string): number {
    return this.coins.get(coin) ?? 0;
  }

  private add(coin: string, amount: number): void {
    this.coins.set(coin, tidy(this.amountOf(coin) + amount));
  }
}
