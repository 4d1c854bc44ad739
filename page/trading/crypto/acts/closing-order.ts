import type { CryptoFuturesOrderRequest, CryptoPosition, CryptoSymbolRule } from "../../../state/server/crypto-types";
import { plainNumber } from "../../../ui/decimal";
import { withoutDust } from "../decimal-text";
import { type OrderCheck, validateFuturesOrder } from "../order-rules";

/** A request to close all or part of a futures position at an exchange. */
export interface CloseRequest {
  exchange: string;
  symbol: string;
  holdSide: "long" | "short";
  /** When the position was opened, as given by the exchange. Null stands for any position of the same pair and side. */
  cTime: string | number | null;
  /** The number of coins to close. Default: the whole position. */
  menge?: string;
  /** True to close at the market price, even if the settings say to close with limit orders that follow the price. */
  sofort?: boolean;
}

/**
 * Returns a market order that closes `size` coins. The warning about leverage counts as confirmed, so that it can't
 * delay the user. Closing everything that is available needs no `rule`, because the exchange itself has given that
 * size.
 */
export function closingOrder(
  { symbol, holdSide: side, available }: Pick<CryptoPosition, "symbol" | "holdSide" | "available">,
  size: number | string,
  rule: CryptoSymbolRule | null,
): OrderCheck<CryptoFuturesOrderRequest> {
  const order = { symbol, side, action: "close", orderType: "market" } as const;
  const all = withoutDust(available);
  if (all > 0 && Number(size) === all) {
    const body = { ...order, market: "futures", size: plainNumber(all), leverage_acknowledged: true } as const;
    return { ok: true, body };
  }
  if (!rule) return { ok: false, errorKey: "closeRuleUnavailable" };
  return validateFuturesOrder({ ...order, size, leverageAcknowledged: true, rule });
}

/**
 * Returns the open position with this pair and side. Undefined if there is none, or if none of its coins can be closed
 * now. `cTime` is the time when the position was opened. If it is given, a position that was opened later isn't
 * returned.
 */
export const positionToClose = (
  positions: readonly CryptoPosition[] | undefined,
  { symbol, holdSide, cTime }: Pick<CloseRequest, "symbol" | "holdSide"> & Partial<Pick<CloseRequest, "cTime">>,
): CryptoPosition | undefined =>
  positions?.find(
    (one) =>
      one.symbol === symbol &&
      one.holdSide === holdSide &&
      one.available > 0 &&
      (cTime == null || String(one.cTime) === String(cTime)),
  );

/** Returns how many coins to close: `asked`, but at most `held`. Without `asked`, all of them. Null if invalid. */
export function amountToClose(asked: string | undefined, held: number): string | null {
  const available = withoutDust(held);
  const amount = asked === undefined ? available : Number(asked);
  if (!(amount > 0)) return null;
  // Don't round a tiny amount to 0, so that the order is rejected as too small, and not as an invalid amount.
  const wanted = withoutDust(amount) || amount;
  return plainNumber(Math.min(wanted, available));
}
