import type { CryptoFuturesOrderRequest, CryptoPosition, CryptoSymbolRule } from "../../../state/server/crypto-types";
import { t } from "../../../texts";
import { plainNumber } from "../../../ui/decimal";
import { tellFault } from "../../commands/tell-outcome";
import { withoutDust } from "../decimal-text";
import type { CloseRequest } from "../maker/close-requests";
import { type makerMode, makerRunKey, recordMakerFailure } from "../maker/maker-runs";
import { type OrderCheck, validateFuturesOrder } from "../order-rules";
import type { ExchangeCommand, ExchangeOutcome } from "./exchange-commands";
import { type CommandPress, pressExchangeAction, pressExchangeCommand } from "./send-exchange-command";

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

/** Of a request for a part, in coins. What can't be read, or is more than there is, closes the position. */
export function amountToClose(asked: string | undefined, held: number): string {
  const [amount, available] = [Number(asked), withoutDust(held)];
  // An amount that is nothing but dust must not pass for none: it is left to be refused as too small.
  const wanted = withoutDust(amount) || amount;
  return plainNumber(wanted > 0 && wanted <= available ? wanted : available);
}

interface PressedCloseOrder extends CommandPress {
  /** Of the position. */
  cTime: CryptoPosition["cTime"];
  request: CryptoFuturesOrderRequest & { exchange: string };
  mode: ReturnType<typeof makerMode>;
  /** False when another run holds the side. */
  startRun: () => boolean;
}

/** The road of every close: to the market, or by a maker run. Null when nothing was sent; the user then knows why. */
export async function pressClose(close: PressedCloseOrder): Promise<ExchangeOutcome | null> {
  const { request, mode, startRun, cTime: _, ...press } = close;
  const command: ExchangeCommand = { kind: "order", request };
  if (mode === "normal") return pressExchangeCommand(command, press);
  if (mode === "maker")
    return pressExchangeAction(command, press, async () =>
      startRun() ? { result: "done", message: "" } : refuse(close),
    );
  return refuse(close);
}

function refuse({ request, panelId, cTime }: PressedCloseOrder): null {
  const { exchange, symbol, side, size } = request;
  recordMakerFailure(makerRunKey(exchange, symbol, side), t("maker.laeuftSchon"), "close", size, cTime);
  tellFault(panelId, t("maker.laeuftSchon"));
  return null;
}
