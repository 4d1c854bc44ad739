import { newClientId } from "../../../state/client-id";
import type { CryptoOrderRequest, CryptoPlanOrder, CryptoPositionsReply } from "../../../state/server/crypto-types";
import { wait } from "../../../state/wait";
import { t } from "../../../texts";
import { isTooLate, pressedOnceFree } from "../../commands/press";
import { CommandsStore, runningAt, whileFree } from "../../commands/running-commands";
import { tellFault } from "../../commands/tell-outcome";
import type { OrderCheck } from "../order-rules";
import { clientOidOfPlaced } from "../orders/placed-orders";
import { unsettledFor } from "../pair/account-news";
import {
  type CancelCommand,
  type ExchangeCommand,
  type ExchangeOutcome,
  goneText,
  type PlanCommand,
  placeOfCommand,
  triggerFaultOf,
} from "./exchange-commands";
import { openExchangeCommands, passOnOldStops } from "./exchange-follow-up";
import { accountNow, type Cancelled, filledInTheEnd, findWaiting, restOf, type Waiting } from "./old-order";
import { newStopOf } from "./order-traces";
import { sendExchangeCommand } from "./send-exchange-command";
import { holdingOf } from "./taken-between";

export interface Replacement {
  /** When the user pressed the button, as a `steadyNow` time. */
  pressedAt: number;
  cancel: CancelCommand;
  /** Returns the new order for this number of coins. */
  order: (size: number) => OrderCheck<ExchangeCommand>;
  panelId: string;
  done: () => string;
  /** Returns the message if the old order was cancelled, but placing the new one failed because of `reason`. */
  lost: (reason: string) => string;
  /**
   * Returns the message if the old order was cancelled, but it isn't known whether the new one was placed. `hint` is
   * the text about the new order, and must be part of the message.
   */
  unclear: (hint: string) => string;
}

/**
 * Replaces an order by a new one for the amount that isn't filled yet. The old order is cancelled first, because only
 * then is it certain how much was filled, and a filled amount must not be ordered again. Exception: a new stop is
 * placed before the old one is cancelled, so that the position always has a stop. Call this within `whileFree`, so that
 * no conflicting order is sent at the same time.
 *
 * Returns the outcome of the last command. Null if the user has already been told why there is no new order.
 */
export async function replaceOrder(replacement: Replacement): Promise<ExchangeOutcome | null> {
  const { cancel, panelId, pressedAt } = replacement;
  const { exchange } = cancel.request;
  const place = placeOfCommand(cancel);
  const refuse = (text: string) => {
    tellFault(panelId, text);
    return null;
  };
  if (runningAt(CommandsStore.getState(), place)) return refuse(t("cryptoTrade.err.inProgress"));
  const step = newClientId();
  let outcome: ExchangeOutcome | null = null;
  await whileFree(place, { action: "modify" }, async () => {
    // If the order can't be looked up, its filled part is found by comparing the account with the list of orders. Both
    // may show a fill late. So after each reported change, wait until both certainly show it.
    const clientOid = clientOidOfPlaced(exchange, cancel.request.orderId);
    const isLookedUp = cancel.kind === "cancelPlan" || clientOid !== undefined;
    let waitedMs = 0;
    const settle = async () => {
      const ms = isLookedUp ? 0 : unsettledFor(exchange);
      if (ms > 0) await wait(ms);
      waitedMs += ms;
    };
    await settle();
    // Load the account's data first, and then the old order. A fill between the two requests may then be counted twice,
    // so the new order is too small. The other way round, the fill could be missed, and the new order be too large.
    const account = cancel.kind === "cancel" ? await accountNow(cancel) : null;
    await settle();
    const waiting = await findWaiting(cancel).catch(() => undefined);
    if (waiting === undefined) return refuse(t("chartOrder.bestandFehler"));
    if (waiting === null) return refuse(goneText(cancel));
    if (waiting === "fillUnknown") return refuse(t("chartOrder.fuellungUnbekannt"));
    // Check the new order first, so that the old one isn't cancelled for an order that would be rejected.
    const planned = replacement.order(restOf(waiting));
    if (!planned.ok) return refuse(t(`cryptoTrade.err.${planned.errorKey}`));
    const { body } = planned;
    if (body.kind === "plan" && body.request.action === "close") {
      outcome = await moveStop(replacement, body, waiting.plans ?? []);
      return;
    }
    // Only futures orders are sure to be found by their client order id. For other orders, only the account shows how
    // much was filled until the cancel. So if the account can't be read, don't cancel the order.
    if (body.kind === "order" && holdingOf(account, body.request) === null) {
      const isFound = waiting.clientOid || (clientOid && body.request.market === "futures");
      if (!isFound) return refuse(t("chartOrder.bestandFehler"));
    }
    if (body.kind === "order" && costsTooMuch(account, body.request, waiting))
      return refuse(t("cryptoTrade.err.insufficientBalance"));
    const passed = await triggerFaultOf(body);
    if (passed) return refuse(passed);
    if (isTooLate(pressedAt + waitedMs)) return refuse(t("trade.tooLate"));
    outcome = await sendExchangeCommand(cancel, { panelId, pressedAt, step });
    const { result, mayBeFilled = false } = outcome;
    if (result === "done") outcome = await placeRest(replacement, waiting, { planned: body, account, mayBeFilled });
    if (result !== "unclear") openExchangeCommands.forget(step);
  });
  return outcome;
}

/**
 * Places the new stop, and cancels the old one once the exchange has the new one. Without a stop, the position could
 * lose everything. Two stops do no harm, because together they can't close more than the position.
 */
async function moveStop(
  { cancel, panelId, done, pressedAt }: Replacement,
  stop: PlanCommand,
  before: readonly CryptoPlanOrder[],
): Promise<ExchangeOutcome> {
  const newStop = newStopOf(stop.request, before);
  const outcome = await sendExchangeCommand(stop, { panelId, pressedAt, replaces: cancel, newStop });
  if (outcome.result !== "done") return outcome;
  const old = before.find(({ orderId }) => String(orderId) === cancel.request.orderId);
  if (old) passOnOldStops(old, newStop);
  return sendExchangeCommand(cancel, { panelId, pressedAt, done, newStop });
}

/** Places the new order for the part of the old one that wasn't filled. */
async function placeRest(
  replacement: Replacement,
  waiting: Waiting,
  cancelled: Cancelled,
): Promise<ExchangeOutcome | null> {
  const { cancel, order, panelId, done, lost, unclear } = replacement;
  const freeAt = pressedOnceFree(replacement.pressedAt);
  const lose = (reason: string) => {
    tellFault(panelId, lost(reason), null);
    return null;
  };
  const { filled, waitedMs = 0 } = await filledInTheEnd(cancel, waiting, cancelled, freeAt);
  // A wait for the account must not use up the time in which the new order may be sent.
  const pressedAt = freeAt + waitedMs;
  if (filled === null) return lose(t("maker.stEnde.zustand_unbekannt"));
  const left = restOf({ ...waiting, filled });
  // If the old order was filled completely, there is nothing left to order.
  if (left === 0) {
    tellFault(panelId, goneText(cancel));
    return null;
  }
  const rest = order(left);
  if (!rest.ok) return lose(t(`cryptoTrade.err.${rest.errorKey}`));
  const failed = ({ result, message }: ExchangeOutcome) => (result === "unclear" ? unclear(message) : lost(message));
  return sendExchangeCommand(rest.body, { panelId, pressedAt, done, failed });
}

/**
 * Returns true if the account can't pay for the coins at their new price, not even with the money that the old order
 * reserves. This happens whenever an order for all of the money is moved up.
 */
function costsTooMuch(account: CryptoPositionsReply | null, order: CryptoOrderRequest, old: Waiting): boolean {
  const usdt = account?.spot?.assets.find(({ coin }) => coin === "USDT");
  if (order.market !== "spot" || order.side !== "buy" || !usdt || !old.price) return false;
  return Number(order.size) * Number(order.price) > usdt.available + restOf(old) * old.price;
}
