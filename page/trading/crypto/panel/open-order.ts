import { faultText } from "../../../state/number-fault";
import { t } from "../../../texts";
import { tellFault } from "../../commands/tell-outcome";
import { placeOrder } from "../acts/place-order";
import { sellCoins } from "../acts/sell-coins";
import { MakerEntryStore } from "../maker-store";
import { dropOldPrices, isStillPrice } from "../positions/pair-prices";
import type { RiskGates } from "../risk/use-risk-gates";
import { nameOfCommand, type OrderCommand } from "../sending/exchange-commands";
import { entryPrice, hasSameMarginMode, isPriced, isSaleOfCoins, orderOf, type TicketOrder } from "./crypto-ticket";
import { leverageFault } from "./leverage-look";
import { type DeskNow, type PricedTicket, tellError, ticketOf } from "./order-desk";

/** Sends the order that the panel shows now: a spot purchase or sale, or a new futures position. */
export function openOrder(desk: DeskNow): void {
  const { source, gates } = desk();
  if (!source) return;
  const asked = ticketOf(source);
  if (isSaleOfCoins(asked)) return void sell(asked, gates);
  gates.withCommunityAck(() => {
    if (asked.market === "spot") send(desk, asked);
    else gates.withLeverageAck(() => send(desk, asked));
  });
}

function sell(asked: PricedTicket, gates: RiskGates): void {
  const { panelId, exchange } = asked;
  const order = orderOf(asked);
  if (!order.ok) tellFaultOf(panelId, order);
  else if (order.body.market === "spot")
    sellCoins({ ...order.body, exchange }, { place: "the order panel's sale of coins", panelId, gates });
}

function send(desk: DeskNow, asked: PricedTicket, isWanted = false): void {
  const { panelId, exchange } = asked;
  const { source, gates } = desk();
  // The computer may have slept while a question was open. So remove outdated prices.
  dropOldPrices();
  const now = source && ticketOf(source);
  const fault = !now || !isStill(asked, now) ? "trade.ticketChanged" : priceFault(asked, now);
  if (fault) return void tellFault(panelId, t(fault));
  const order = orderOf(asked);
  if (!order.ok) return void tellFaultOf(panelId, order);
  const command: OrderCommand = { kind: "order", request: { ...order.body, exchange, ...gates.communityFlag() } };
  const isMargin = asked.market === "futures" && asked.unit === "usd";
  void placeOrder(
    { ok: true, body: command },
    {
      panelId,
      isWanted,
      isMaker: MakerEntryStore.getState().e.aktiv,
      onWanted: () => send(desk, asked, true),
      done: () => `${nameOfCommand(command)}: ${t("cryptoTrade.orderPlaced")}`,
      ...(isMargin && { lastLook: () => lookAtLeverage(desk, asked) }),
    },
  );
}

const tellFaultOf = (panelId: string, { errorKey, why }: Extract<TicketOrder, { ok: false }>): void =>
  why ? tellFault(panelId, faultText(why)) : tellError(panelId, errorKey);

async function lookAtLeverage(desk: DeskNow, { exchange, pair, account, form }: PricedTicket): Promise<string | null> {
  const fault = await leverageFault({ exchange, pair, account, side: form.side });
  if (fault) desk().reload();
  return fault;
}

/** Returns true if the panel still shows the order that the user has confirmed. */
function isStill(asked: PricedTicket, now: PricedTicket): boolean {
  const ofTicket = ["exchange", "pair", "market", "unit"] as const;
  const ofForm = ["orderType", "side", "spotSide", "action", "amount", "limitPrice"] as const;
  return (
    ofTicket.every((field) => asked[field] === now[field]) &&
    hasSameMarginMode(now.account, asked.account) &&
    ofForm.every((field) => asked.form[field] === now.form[field])
  );
}

/** Returns why the order can't be sent at the current price. Null if it can, or if it doesn't depend on the price. */
function priceFault(asked: PricedTicket, now: PricedTicket): string | null {
  if (!isPriced(asked)) return null;
  const [then, price] = [entryPrice(asked), entryPrice(now)];
  if (price === null) return "trade.priceWaiting";
  return then !== null && isStillPrice(then, price) ? null : "trade.ticketChanged";
}
