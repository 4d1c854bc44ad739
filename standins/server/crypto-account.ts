/*
 * Creates a sample exchange account and computes the values that change with the market.
 * `openAccount` derives positions and purchases from prices at fixed hours before the account was
 * linked, so the same market and link time give the same account. `positionRecord` and
 * `spotAssets` then value the holdings at the current price without changing the account.
 */
import type { PriceProcess } from "../market";
import type { Listing } from "../market/listings";
import type { ExchangeLink } from "./users";

export interface FuturesPosition {
  symbol: string;
  holdSide: "long" | "short";
  /** In coins. */
  size: number;
  /**
   * The basis of the margin, fees and results in `positionRecord`.
   */
  openPriceAvg: number;
  leverage: number;
  /**
   * Null when the position has no exit orders.
   */
  stopLoss: number | null;
  takeProfit: number | null;
  /** ms */
  cTime: number;
}

interface SpotFill {
  symbol: string;
  side: "buy" | "sell";
  price: number;
  baseAmount: number;
  time: number;
}

/** An exchange account of one user: what he holds, valued at the market's prices. */
export interface CryptoAccount {
  readonly positions: FuturesPosition[];
  /** Coin to amount. */
  readonly spot: Map<string, number>;
  /**
   * The purchases from which the coin amounts in `spot` add up.
   */
  readonly fills: SpotFill[];
  /** What the futures wallet holds without open results. */
  futuresUsdt: number;
}

const HOUR = 3_600_000;
/**
 * A share of the position's value: 8000 costs 4.80.
 */
const TAKER_FEE = 0.0006;
const FUNDING = 0.0001;

/** An account as a trader may have it on the day that he links it. */
export function openAccount(market: PriceProcess, { since }: ExchangeLink): CryptoAccount {
  const priceAt = (symbol: string, time: number) => market.quote(symbol, time)?.last ?? 0;
  // `worth` is the full value at opening, not the margin. 8000 at a price of 50000 gives a size of
  // 0.16.
  const position = (
    symbol: string,
    holdSide: "long" | "short",
    worth: number,
    leverage: number,
    hours: number,
    exits: [number, number] | null,
  ): FuturesPosition => {
    const cTime = since - hours * HOUR;
    const openPriceAvg = priceAt(symbol, cTime);
    const listing = market.listing(symbol) as Listing;
    const direction = holdSide === "long" ? 1 : -1;
    // The direction turns the share round for shorts. From 100, a long stop at -0.035 lies at 96.5
    // and a short one at 103.5, each on the losing side.
    const level = (share: number) => rounded(openPriceAvg * (1 + direction * share), listing.digits);
    return {
      symbol,
      holdSide,
      size: rounded(worth / openPriceAvg, sizeDigits(openPriceAvg)),
      openPriceAvg,
      leverage,
      stopLoss: exits && level(-exits[0]),
      takeProfit: exits && level(exits[1]),
      cTime,
    };
  };
  // Amounts are rounded to 6 decimals, so price times amount can differ slightly from `worth`.
  const fill = (symbol: string, worth: number, hours: number): SpotFill => {
    const time = since - hours * HOUR;
    const price = priceAt(symbol, time);
    return { symbol, side: "buy", price, baseAmount: rounded(worth / price, 6), time };
  };
  const fills = [fill("BTCUSDT", 1500, 900), fill("BTCUSDT", 2000, 410), fill("ETHUSDT", 1800, 260)];
  const spot = new Map([["USDT", 4210.37]]);
  // Adds each purchase to its coin, so the two BTC fills become one balance. The USDT balance is
  // set separately and is not reduced by them.
  for (const { symbol, baseAmount } of fills) {
    const coin = symbol.replace("USDT", "");
    spot.set(coin, (spot.get(coin) ?? 0) + baseAmount);
  }
  return {
    positions: [
      position("BTCUSDT", "long", 8000, 10, 41, [0.035, 0.06]),
      position("ETHUSDT", "short", 3500, 5, 17, null),
      position("SOLUSDT", "long", 1200, 10, 6, [0.05, 0.1]),
    ],
    spot,
    fills,
    futuresUsdt: 12_480.52,
  };
}

export function positionRecord(market: PriceProcess, position: FuturesPosition, now: number) {
  const { symbol, holdSide, size, openPriceAvg, leverage, cTime } = position;
  const direction = holdSide === "long" ? 1 : -1;
  // Without a quote the opening price stands in, so the open result is 0.
  const markPrice = market.quote(symbol)?.last ?? openPriceAvg;
  const worth = size * openPriceAvg;
  const deductedFee = worth * TAKER_FEE;
  // Counts the 8-hour marks in UTC that were passed since opening, not the hours held. From 07:00
  // to 17:00 it passes 08:00 and 16:00, which makes 2.
  const fundings = Math.floor(now / (8 * HOUR)) - Math.floor(cTime / (8 * HOUR));
  // Funding is negative for longs and positive for shorts: 8000 over 2 marks gives -1.60 or 1.60.
  // At leverage 10 a long is liquidated at 0.905 of its opening price, a short at 1.095. Breaking
  // even takes the fee twice, for opening and closing.
  return {
    symbol,
    holdSide,
    size,
    available: size,
    openPriceAvg,
    markPrice,
    leverage,
    marginMode: "isolated",
    marginSize: cents(worth / leverage),
    unrealizedPL: cents((markPrice - openPriceAvg) * size * direction),
    achievedProfits: 0,
    totalFee: cents(-direction * worth * FUNDING * fundings),
    deductedFee: cents(deductedFee),
    liquidationPrice: rounded(openPriceAvg * (1 - (direction * 0.95) / leverage), 4),
    breakEvenPrice: rounded(openPriceAvg * (1 + direction * 2 * TAKER_FEE), 4),
    stopLoss: position.stopLoss,
    takeProfit: position.takeProfit,
    cTime: String(cTime),
  };
}

export function spotAssets(market: PriceProcess, account: CryptoAccount) {
  // USDT counts as 1. Other coins are priced by their USDT pair, and a coin without a quote is
  // worth 0.
  return Array.from(account.spot, ([coin, available]) => ({
    coin,
    available,
    valueUsdt: cents(available * (coin === "USDT" ? 1 : (market.quote(`${coin}USDT`)?.last ?? 0))),
  }));
}

/** Decimals of a size: the smallest one is worth some dollars. */
export const sizeDigits = (price: number) => Math.max(0, Math.min(5, Math.floor(Math.log10(price))));

export const cents = (amount: number) => rounded(amount, 2);
/**
 * `toFixed` returns text, so it is converted back to a number; 2.50 becomes 2.5.
 */
export const rounded = (value: number, digits: number) => Number(value.toFixed(digits));
