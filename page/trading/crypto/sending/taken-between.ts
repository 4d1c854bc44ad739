import type { CryptoOrderRequest, CryptoPositionsReply } from "../../../state/server/crypto-types";
import { withoutDust } from "../decimal-text";
import { listedCoinOf } from "../pair/kept-rules";
import { allPositions } from "../positions/position-figures";

type Account = CryptoPositionsReply | null;

/**
 * Returns how much of an order was filled until it was cancelled. Compares the account before and after the cancel,
 * because not every exchange reports the filled amount of a cancelled order. `rest` is the amount that was still
 * unfilled shortly before the cancel. Returns null if the account couldn't be read before or after the cancel, or
 * doesn't show what the cancel has changed.
 */
export function takenBetween(before: Account, after: Account, order: CryptoOrderRequest, rest: number): number | null {
  const [held, now] = [holdingOf(before, order), holdingOf(after, order)];
  if (held === null || now === null) return null;
  const grown = withoutDust(now - held);
  const isSpotSale = order.market === "spot" && order.side === "sell";
  // An open sell order reserves its coins, so they aren't available. The cancel has made the unsold coins available
  // again, so `grown` is the unsold amount. The rest was sold.
  const taken = isSpotSale ? rest - grown : Math.abs(grown);
  // No coins became available: either all were sold, or the account doesn't show the cancel yet.
  if (isSpotSale && grown <= 0) return null;
  return Math.min(rest, Math.max(0, withoutDust(taken)));
}

/**
 * Returns how much the account holds of what the order trades: coins, or the size of the position. Null if the account
 * couldn't be read.
 */
export function holdingOf(
  account: Account,
  { market, symbol, side, exchange = "" }: CryptoOrderRequest,
): number | null {
  if (market === "spot") {
    const assets = account?.spot?.assets;
    const own = listedCoinOf(exchange, symbol);
    return assets ? (assets.find(({ coin }) => coin === own)?.available ?? 0) : null;
  }
  const positions = allPositions(account);
  return positions ? (positions.find((one) => one.symbol === symbol && one.holdSide === side)?.size ?? 0) : null;
}
