import type { CryptoFuturesOrderRequest } from "../../../state/server/crypto-types";
import { t } from "../../../texts";
import { tellFault, tellOutcome } from "../../commands/tell-outcome";
import { makerMode, makerRunKey, runsAt, textOfHeld } from "../maker/maker-runs";
import type { MakerRunOutcome } from "../maker/run-types";
import type { OrderCheck } from "../order-rules";
import { ruleOf } from "../pair/kept-rules";
import {
  type ExchangeOutcome,
  nameOfCommand,
  type OrderCommand,
  type PlanCommand,
  pairAndAccount,
} from "../sending/exchange-commands";
import { type CommandPress, pressExchangeAction, pressExchangeCommand } from "../sending/send-exchange-command";
import { startOrderRun } from "../sending/start-order-run";

type FuturesRequest = CryptoFuturesOrderRequest & { exchange: string };

interface PlacedOrder extends CommandPress {
  /** True to fill a market order with limit orders that follow the price (a maker run). Only used for futures. */
  isMaker?: boolean;
}

/**
 * Places an order that the user has confirmed, or starts a maker run (limit orders that follow the price) to fill it.
 * If that fails, the error message stays until the user closes it. Returns null if no attempt was made to send the
 * order.
 */
export async function placeOrder(
  order: OrderCheck<OrderCommand | PlanCommand>,
  { isMaker = false, ...press }: PlacedOrder,
): Promise<ExchangeOutcome | null> {
  const refuse = (text: string) => {
    tellFault(press.panelId, text, null);
    return null;
  };
  if (!order.ok) return refuse(t(`cryptoTrade.err.${order.errorKey}`));
  const command = order.body;
  const { request } = command;
  const failed = ({ message }: ExchangeOutcome) => message;
  if (!("market" in request && request.market === "futures"))
    return pressExchangeCommand(command, { ...press, failed });
  const key = makerRunKey(request.exchange, request.symbol, request.side);
  const laeuft = runsAt(key).length > 0;
  const mode = makerMode({ aktiv: isMaker, istMarkt: request.orderType === "market", laeuft });
  if (mode === "normal") return pressExchangeCommand(command, { ...press, failed });
  if (mode === "blockieren") return refuse(textOfHeld(key));
  return pressExchangeAction(
    command,
    press,
    async () => startAsMaker(request, press.panelId) ?? refuse(textOfHeld(key)),
  );
}

/**
 * Starts a maker run, which fills the size of a market order with limit orders that follow the price. The caller must
 * have checked the order. Returns null if another run is active for the same pair and side.
 */
export function startAsMaker(
  request: FuturesRequest,
  panelId: string,
  cTime?: MakerRunOutcome["cTime"],
): ExchangeOutcome | null {
  const { exchange, symbol, side, action, size: menge } = request;
  const pricePrecision = ruleOf(exchange, symbol, "futures")?.pricePrecision;
  if (!startOrderRun({ request, pricePrecision, cTime })) return null;
  const started = { result: "done", message: "" } as const;
  const text = t(action === "open" ? "chartHandel.guenstigGestartet" : "chartHandel.schliessenGuenstig", {
    seite: t(`makerLauf.seite.${side}`),
    menge,
  });
  const told = { id: "", name: nameOfCommand({ kind: "order", request }), panelId };
  tellOutcome(told, started, { title: pairAndAccount(request), text });
  return started;
}
