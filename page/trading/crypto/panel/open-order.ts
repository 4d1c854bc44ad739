import { faultText } from "../../../state/number-fault";
import { t } from "../../../texts";
import { tellFault } from "../../commands/tell-outcome";
import { makerMode, makerRunKey, runsAt, textOfHeld } from "../maker/maker-runs";
import { MakerEntryStore } from "../maker-store";
import { dropOldPrices, isStillPrice } from "../positions/pair-prices";
import { type ExchangeCommand, nameOfCommand } from "../sending/exchange-commands";
import { type CommandPress, pressExchangeAction, pressExchangeCommand } from "../sending/send-exchange-command";
import { startOrderRun } from "../sending/start-order-run";
import { entryPrice, isPriced, orderOf } from "./crypto-ticket";
import { leverageFault } from "./leverage-look";
import { type DeskNow, type PricedTicket, tellError, ticketOf } from "./order-desk";

/** Buys or sells on the spot market, or opens a futures position, as the ticket says at this moment. */
export function openOrder(desk: DeskNow): void {
  const { source, gates } = desk();
  if (!source) return;
  const asked = ticketOf(source);
  gates.withCommunityAck(() => {
    if (asked.market === "spot") send(desk, asked);
    else gates.withLeverageAck(() => send(desk, asked));
  });
}

function send(desk: DeskNow, asked: PricedTicket, isWanted = false): void {
  const { panelId, exchange, rule } = asked;
  const { source, gates } = desk();
  // The computer may also have slept over a question.
  dropOldPrices();
  const now = source && ticketOf(source);
  const fault = !now || !isStill(asked, now) ? "trade.ticketChanged" : priceFault(asked, now);
  if (fault) return void tellFault(panelId, t(fault));
  const order = orderOf(asked);
  if (!order.ok && order.why) return void tellFault(panelId, faultText(order.why));
  if (!order.ok) return void tellError(panelId, order.errorKey);
  const request = { ...order.body, exchange, ...gates.communityFlag() };
  const command: ExchangeCommand = { kind: "order", request };
  const press: CommandPress = {
    panelId,
    isWanted,
    onWanted: () => send(desk, asked, true),
    done: () => `${nameOfCommand(command)}: ${t("cryptoTrade.orderPlaced")}`,
  };
  if (request.market === "spot") return void pressExchangeCommand(command, press);
  const { aktiv } = MakerEntryStore.getState().e;
  const key = makerRunKey(exchange, request.symbol, request.side);
  const mode = makerMode({ aktiv, istMarkt: request.orderType === "market", laeuft: runsAt(key).length > 0 });
  if (asked.unit === "usd") press.lastLook = () => lookAtLeverage(desk, asked);
  if (mode === "normal") return void pressExchangeCommand(command, press);
  const refuse = () => {
    tellFault(panelId, textOfHeld(key));
    return null;
  };
  if (mode === "blockieren") return void refuse();
  void pressExchangeAction(command, press, async () =>
    startOrderRun({ request, pricePrecision: rule?.pricePrecision }) ? { result: "done", message: "" } : refuse(),
  );
}

async function lookAtLeverage(desk: DeskNow, { exchange, pair, account, form }: PricedTicket): Promise<string | null> {
  const fault = await leverageFault({ exchange, pair, account, side: form.side });
  if (fault) desk().reload();
  return fault;
}

/** Whether the panel still says what was pressed for. */
function isStill(asked: PricedTicket, now: PricedTicket): boolean {
  const ofTicket = ["exchange", "pair", "market", "unit"] as const;
  const ofForm = ["orderType", "side", "spotSide", "action", "amount", "limitPrice"] as const;
  return (
    ofTicket.every((field) => asked[field] === now[field]) &&
    ofForm.every((field) => asked.form[field] === now.form[field])
  );
}

/** Why the price of now stands against the order; null also where none makes it. */
function priceFault(asked: PricedTicket, now: PricedTicket): string | null {
  if (!isPriced(asked)) return null;
  const [then, price] = [entryPrice(asked), entryPrice(now)];
  if (price === null) return "trade.priceWaiting";
  return then !== null && isStillPrice(then, price) ? null : "trade.ticketChanged";
}
