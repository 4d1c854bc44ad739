import type { CryptoFuturesOrderRequest, CryptoPosition, CryptoSymbolRule } from "../../../state/server/crypto-types";
import { plainNumber } from "../../../ui/decimal";
import { withoutDust } from "../decimal-text";
import { type OrderCheck, validateFuturesOrder } from "../order-rules";

/** What is to be closed: a futures position of an exchange, or a part of it. */
export interface CloseRequest {
  exchange: string;
  symbol: string;
  holdSide: "long" | "short";
  /** When the position was opened, as the exchange stamps it; null takes whichever is open. */
  cTime: string | number | null;
  /** In coins; the whole position without it. */
  menge?: string;
  /** At the market price, whatever the settings say. */
  sofort?: boolean;
}

/**
 * At the market price. Nobody reads about the risks of leverage before he may leave, and whoever closes all needs no rule:
 * that size the exchange has named itself.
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

/** Another one of the same side, opened since, is not the one that was meant. Without `cTime` whichever is open is. */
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

/** By a position as it was told: how much of it a close has taken since. The next list knows that by itself. */
const taken = new WeakMap<object, number>();

/** `before`: as it was when the close left. A list that tells something else by now knows of it. */
export function noteTaken(
  before: Pick<CryptoPosition, "available">,
  now: CryptoPosition | undefined,
  size: number,
): void {
  if (now?.available === before.available) taken.set(now, (taken.get(now) ?? 0) + size);
}

/** What can still be closed: no exchange takes a close of more than there is. Whoever wants out may always try. */
export function freeOf(position: Pick<CryptoPosition, "available">): number {
  const all = withoutDust(position.available);
  const left = withoutDust(all - (taken.get(position) ?? 0));
  return left > 0 ? left : all;
}

/** Of a request, in coins: all that is there without an amount, and no more than that. Null for what can't be read. */
export function amountToClose(asked: string | undefined, held: number): string | null {
  const available = withoutDust(held);
  const amount = asked === undefined ? available : Number(asked);
  if (!(amount > 0)) return null;
  // An amount that is nothing but dust must not pass for none: it is left to be refused as too small.
  const wanted = withoutDust(amount) || amount;
  return plainNumber(Math.min(wanted, available));
}
