import type { CryptoOrderRequest, CryptoPositionsReply } from "../../../state/server/crypto-types";
import { withoutDust } from "../decimal-text";
import { allPositions } from "../positions/position-figures";

type Account = CryptoPositionsReply | null;

/**
 * How much of an order the market took until it was cancelled, read from the account: not every exchange tells it of an
 * order that is gone. `rest`: what was left of the order at the first look. 0 while the account shows nothing of it.
 */
export function takenBetween(before: Account, after: Account, order: CryptoOrderRequest, rest: number): number {
  const [held, now] = [holdingOf(before, order), holdingOf(after, order)];
  if (held === null || now === null) return 0;
  const grown = withoutDust(now - held);
  const isSpotSale = order.market === "spot" && order.side === "sell";
  // A waiting sale holds its coins back: its cancel sets free what wasn't sold.
  const taken = isSpotSale ? (grown > 0 ? rest - grown : 0) : Math.abs(grown);
  return Math.min(rest, Math.max(0, withoutDust(taken)));
}

function holdingOf(account: Account, { market, symbol, side }: CryptoOrderRequest): number | null {
  if (market === "spot") {
    const assets = account?.spot?.assets;
    return assets ? (assets.find(({ coin }) => symbol === `${coin}USDT`)?.available ?? 0) : null;
  }
  const positions = allPositions(account);
  return positions ? (positions.find((one) => one.symbol === symbol && one.holdSide === side)?.size ?? 0) : null;
}
