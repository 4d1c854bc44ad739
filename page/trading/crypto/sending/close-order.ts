import type { CryptoFuturesOrderRequest, CryptoPosition, CryptoSymbolRule } from "../../../state/server/crypto-types";
import { plainNumber } from "../../../ui/decimal";
import { withoutDust } from "../decimal-text";
import type { CloseRequest } from "../maker/close-requests";
import { leaveAtOnce, makerRunKey, runsAt } from "../maker/maker-runs";
import { type OrderCheck, validateFuturesOrder } from "../order-rules";
import type { ExchangeCommand, ExchangeOutcome } from "./exchange-commands";
import { type CommandPress, pressExchangeAction, sendExchangeCommand } from "./send-exchange-command";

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

/** Of a request, in coins: all that is there without an amount, and no more than that. Null for what can't be read. */
export function amountToClose(asked: string | undefined, held: number): string | null {
  const available = withoutDust(held);
  const amount = asked === undefined ? available : Number(asked);
  if (!(amount > 0)) return null;
  // An amount that is nothing but dust must not pass for none: it is left to be refused as too small.
  const wanted = withoutDust(amount) || amount;
  return plainNumber(Math.min(wanted, available));
}

interface PressedCloseOrder extends CommandPress {
  position: Pick<CryptoPosition, "available">;
  request: CryptoFuturesOrderRequest & { exchange: string };
  /** The settings want it so. */
  asMaker: boolean;
  /** False when another run holds the side. */
  startRun: () => boolean;
}

/**
 * The road of every close: by a maker run, or to the market, where it goes at once beside a run on that side. Whoever closes
 * all wants out: what goes on there is stopped, and what it has left is seen to at its end. Null when nothing was sent; the
 * user then knows why.
 */
export function pressClose(close: PressedCloseOrder): Promise<ExchangeOutcome | null> {
  const { request, asMaker, startRun, position, ...press } = close;
  const command: ExchangeCommand = { kind: "order", request };
  return pressExchangeAction(command, press, async (pressedAt) => {
    const key = makerRunKey(request.exchange, request.symbol, request.side);
    if (asMaker && runsAt(key).length === 0 && startRun()) return { result: "done", message: "" };
    if (Number(request.size) === withoutDust(position.available)) leaveAtOnce(key);
    return sendExchangeCommand(command, { ...press, pressedAt });
  });
}
