import { numberOf } from "../../../feeds/numbers";
import { newClientId } from "../../../state/client-id";
import { soonOrFailed } from "../../../state/server/api-client";
import type {
  CryptoOpenOrder,
  CryptoOrderRequest,
  CryptoPlanOrder,
  CryptoPositionsReply,
} from "../../../state/server/crypto-types";
import { LIST_LAG_MS } from "../../../state/server/list-lag";
import { wait } from "../../../state/wait";
import { steadyNow } from "../../../state/when";
import { t } from "../../../texts";
import { isTooLate, pressedOnceFree } from "../../commands/press";
import { CommandsStore, runningAt, whileFree } from "../../commands/running-commands";
import { tellFault } from "../../commands/tell-outcome";
import { withoutDust } from "../decimal-text";
import type { OrderCheck } from "../order-rules";
import { amountOf, askOrder } from "../orders/ask-order";
import { parsePlanOrderLines } from "../orders/order-lines";
import { clientOidOfPlaced } from "../orders/placed-orders";
import { unsettledFor } from "../pair/account-news";
import { planOrders, plansOf, readOrders } from "../pair/pair-facts";
import { readCryptoPositions } from "../positions/positions-feed";
import {
  type CancelCommand,
  type ExchangeCommand,
  type ExchangeOutcome,
  nameOfCommand,
  type PlanCommand,
  placeOfCommand,
  triggerFaultOf,
} from "./exchange-commands";
import { openExchangeCommands, passOnOldStops } from "./exchange-follow-up";
import { newStopOf } from "./order-traces";
import { sendExchangeCommand } from "./send-exchange-command";
import { holdingOf, takenBetween } from "./taken-between";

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

interface Cancelled {
  /**
   * The new order as planned before the old one was cancelled. If more of the old order was filled in the meantime, a
   * smaller one is placed.
   */
  planned: ExchangeCommand;
  /** The account's positions and coins before the old order was cancelled. Null if they couldn't be loaded. */
  account: CryptoPositionsReply | null;
  mayBeFilled: boolean;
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

const goneText = (cancel: CancelCommand) => t("trade.orderGone", { command: nameOfCommand(cancel) });

const accountNow = ({ request }: CancelCommand): Promise<CryptoPositionsReply | null> =>
  soonOrFailed(readCryptoPositions(request.exchange), LIST_LIMIT_MS).catch(() => null);

/**
 * Returns true if the account can't pay for the coins at their new price, not even with the money that the old order
 * reserves. This happens whenever an order for all of the money is moved up.
 */
function costsTooMuch(account: CryptoPositionsReply | null, order: CryptoOrderRequest, old: Waiting): boolean {
  const usdt = account?.spot?.assets.find(({ coin }) => coin === "USDT");
  if (order.market !== "spot" || order.side !== "buy" || !usdt || !old.price) return false;
  return Number(order.size) * Number(order.price) > usdt.available + restOf(old) * old.price;
}

interface Waiting {
  size: number;
  price?: number;
  filled: number;
  clientOid?: string | undefined;
  /** All trigger orders of the pair, if the old order is one of them. */
  plans?: readonly CryptoPlanOrder[];
}

const restOf = ({ size, filled }: Waiting) => Math.max(0, withoutDust(size - filled));

/**
 * Returns the order that the command is to cancel. Null if that order is no longer open. "fillUnknown" if a part of the
 * order may be filled, but the exchange doesn't say how much.
 */
async function findWaiting({ kind, request }: CancelCommand): Promise<Waiting | "fillUnknown" | null> {
  const { symbol, exchange, orderId } = request;
  if (kind === "cancelPlan") {
    const isMeant = (plan: CryptoPlanOrder) => String(plan.orderId) === orderId;
    const asked = plansOf(exchange, symbol);
    const plans = await soonOrFailed(asked, LIST_LIMIT_MS).catch(() => {
      // Exchanges answer slowly when prices move fast. To move a stop, the last known list is good enough, because the
      // old stop stays until the new one exists. But an order that opens a position may have been filled since, and
      // would be placed twice. So wait for the exchange's answer in this case.
      const last = planOrders.last({ exchange, symbol, market: "futures" }) ?? [];
      const [line] = parsePlanOrderLines(last.filter(isMeant), symbol);
      return line?.art === "schliessen" ? last : asked;
    });
    const plan = plans.find(isMeant);
    return plan ? { size: numberOf(plan.size), filled: 0, plans } : null;
  }
  const { market } = request;
  const orders = await readOrders({ exchange, market, symbol });
  if (!orders) throw new Error("the orders can't be read");
  const order = orders.find((one) => String(one.orderId) === orderId);
  if (!order) return null;
  const filled = await filledOf(order, exchange);
  return filled === null
    ? "fillUnknown"
    : { size: numberOf(order.size), price: numberOf(order.price), filled, clientOid: order.clientOid };
}

/** The states of an open order of which nothing is filled yet. */
const UNFILLED: readonly unknown[] = ["live", "new"];

/** Returns how much of an open order is filled. Null if the exchange doesn't say it. */
async function filledOf(order: CryptoOpenOrder, exchange: string): Promise<number | null> {
  const filled = amountOf(order.filledSize);
  if (filled !== null) return filled;
  if (UNFILLED.includes(order.status?.toLowerCase())) return 0;
  const clientOid = order.clientOid ?? clientOidOfPlaced(exchange, String(order.orderId));
  if (!clientOid) return null;
  return (await askOrder(exchange, order.symbol, clientOid))?.gefuellt ?? null;
}

/** The time limit for loading positions or trigger orders while the user waits for an order to be moved. */
const LIST_LIMIT_MS = 2000;
const LOOK_PAUSE_MS = 400;

interface Fill {
  /** How much of the cancelled order was filled. Null if that can't be found out in time. */
  filled: number | null;
  /** How long the terminal waited on purpose, so that the account certainly shows the fill. */
  waitedMs?: number;
}

/** Finds out how much of the cancelled order was filled. `freeAt` is the time when that order was cancelled. */
async function filledInTheEnd(
  cancel: CancelCommand,
  waiting: Waiting,
  { planned, account, mayBeFilled }: Cancelled,
  freeAt: number,
): Promise<Fill> {
  const reported = await inTime(freeAt, () => reportedFill(cancel, waiting, freeAt));
  if (reported !== "unreported") return { filled: reported };
  if (mayBeFilled) return { filled: null };
  if (planned.kind !== "order") return { filled: waiting.filled };
  const { request } = planned;
  // The account looks the same whether nothing was filled or a fill isn't shown yet, so wait before reading it.
  // Exception: an open sale reserves its coins, so `takenBetween` sees whether the account already shows the cancel.
  const waitedMs = request.market === "futures" || request.side === "buy" ? LIST_LAG_MS : 0;
  await wait(freeAt + waitedMs - steadyNow());
  const taken = await inTime(freeAt + waitedMs, async () =>
    takenBetween(account, await accountNow(cancel), request, restOf(waiting)),
  );
  return { filled: taken === null ? null : waiting.filled + taken, waitedMs };
}

/** Asks again while the answer is null, as long as the new order may still be sent. */
async function inTime<T>(pressedAt: number, ask: () => Promise<T | null>): Promise<T | null> {
  for (;;) {
    const answer = await ask();
    if (answer !== null || isTooLate(pressedAt)) return answer;
    await wait(LOOK_PAUSE_MS);
  }
}

/** Returns the filled amount that the exchange reports. Null: not known yet. "unreported": the exchange can't tell. */
async function reportedFill(
  { kind, request }: CancelCommand,
  // Not every exchange names the client order ids in its list of orders.
  { filled, clientOid = clientOidOfPlaced(request.exchange, request.orderId) }: Waiting,
  freeAt: number,
): Promise<number | null | "unreported"> {
  if (kind === "cancelPlan" || !clientOid) return "unreported";
  const state = await askOrder(request.exchange, request.symbol, clientOid).catch(() => undefined);
  // If the exchange can't find the order by its client order id, another request wouldn't help.
  if (state === null) return "unreported";
  // If the requests still fail after this time, stop asking: the account shows the fill by now.
  if (state === undefined && steadyNow() - freeAt >= LIST_LAG_MS) return "unreported";
  return state?.status === "canceled" || state?.status === "filled" ? Math.max(filled, state.gefuellt) : null;
}
