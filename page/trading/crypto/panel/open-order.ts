import { isNearer } from "../../../state/numbers";
import { t } from "../../../texts";
import { tellFault } from "../../commands/tell-outcome";
import { makerMode } from "../../maker/maker-runs";
import { MakerEntryStore } from "../maker-store";
import { type ExchangeCommand, nameOfCommand } from "../sending/exchange-commands";
import { type CommandPress, isWayFree, pressExchangeCommand } from "../sending/send-exchange-command";
import { accountLeverage, orderOf } from "./crypto-ticket";
import { type DeskNow, type PricedTicket, tellError, ticketOf } from "./order-desk";
import { readMeta } from "./use-pair-data";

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
  const { panelId, exchange, symbol, rule } = asked;
  const { source, gates, runs } = desk();
  if (!source || !isStill(asked, ticketOf(source))) return void tellFault(panelId, t("trade.ticketChanged"));
  const order = orderOf(asked);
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
  const mode = makerMode({ aktiv, istMarkt: request.orderType === "market", laeuft: runs.isRunning() });
  if (mode === "normal") {
    const lastLook = asked.unit === "usd" ? { lastLook: () => leverageFault(desk, asked) } : {};
    return void pressExchangeCommand(command, { ...press, ...lastLook });
  }
  if (mode === "maker" && !isWayFree(command, press)) return;
  const { pricePrecision } = rule;
  if (mode === "blockieren" || !runs.start({ request, symbol, pricePrecision }))
    tellFault(panelId, t("maker.laeuftSchon"));
}

/** A margin in USD was multiplied by the leverage that was known: with another one it is another order. */
async function leverageFault(desk: DeskNow, { exchange, pair, account, form }: PricedTicket): Promise<string | null> {
  const used = accountLeverage(account, form.side);
  try {
    const { futures } = await readMeta(exchange, pair, "futures");
    const now = accountLeverage(futures, form.side);
    if (used !== null && now !== null && Math.abs(now - used) <= 1e-9) return null;
  } catch {
    return t("cryptoTrade.err.exchangeUnreachable");
  }
  desk().reload();
  return t("cryptoTrade.err.leverageChanged");
}

/** What the market does while a question is read. */
const PRICE_MAY_MOVE = 0.005;

/** Whether the panel still says what was pressed for. */
function isStill(asked: PricedTicket, now: PricedTicket): boolean {
  const ofTicket = ["exchange", "pair", "market", "unit"] as const;
  const ofForm = ["orderType", "side", "spotSide", "action", "amount", "limitPrice"] as const;
  const isSame =
    ofTicket.every((field) => asked[field] === now[field]) &&
    ofForm.every((field) => asked.form[field] === now.form[field]);
  if (!isSame || asked.mid === null || now.mid === null) return isSame;
  return isNearer(asked.mid, now.mid, asked.mid * PRICE_MAY_MOVE);
}
