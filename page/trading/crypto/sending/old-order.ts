// Finds out how much of an old order was filled, so that the order that replaces it is only for the rest.
import { numberOf } from "../../../feeds/numbers";
import { soonOrFailed } from "../../../state/server/api-client";
import type { CryptoOpenOrder, CryptoPlanOrder, CryptoPositionsReply } from "../../../state/server/crypto-types";
import { LIST_LAG_MS } from "../../../state/server/list-lag";
import { wait } from "../../../state/wait";
import { steadyNow } from "../../../state/when";
import { isTooLate } from "../../commands/press";
import { withoutDust } from "../decimal-text";
import { amountOf, askOrder } from "../orders/ask-order";
import { parsePlanOrderLines } from "../orders/order-lines";
import { clientOidOfPlaced } from "../orders/placed-orders";
import { planOrders, plansOf, readOrders } from "../pair/pair-facts";
import { readCryptoPositions } from "../positions/positions-feed";
import type { CancelCommand, ExchangeCommand } from "./exchange-commands";
import { takenBetween } from "./taken-between";

/** The time limit for loading positions or trigger orders while the user waits for an order to be moved. */
const LIST_LIMIT_MS = 2000;

export const accountNow = ({ request }: CancelCommand): Promise<CryptoPositionsReply | null> =>
  soonOrFailed(readCryptoPositions(request.exchange), LIST_LIMIT_MS).catch(() => null);

export interface Waiting {
  size: number;
  price?: number;
  filled: number;
  clientOid?: string | undefined;
  /** All trigger orders of the pair, if the old order is one of them. */
  plans?: readonly CryptoPlanOrder[];
}

export const restOf = ({ size, filled }: Waiting) => Math.max(0, withoutDust(size - filled));

/**
 * Returns the order that the command is to cancel. Null if that order is no longer open. "fillUnknown" if a part of the
 * order may be filled, but the exchange doesn't say how much.
 */
export async function findWaiting({ kind, request }: CancelCommand): Promise<Waiting | "fillUnknown" | null> {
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

const LOOK_PAUSE_MS = 400;

export interface Cancelled {
  /**
   * The new order as planned before the old one was cancelled. If more of the old order was filled in the meantime, a
   * smaller one is placed.
   */
  planned: ExchangeCommand;
  /** The account's positions and coins before the old order was cancelled. Null if they couldn't be loaded. */
  account: CryptoPositionsReply | null;
  mayBeFilled: boolean;
}

interface Fill {
  /** How much of the cancelled order was filled. Null if that can't be found out in time. */
  filled: number | null;
  /** How long the terminal waited on purpose, so that the account certainly shows the fill. */
  waitedMs?: number;
}

/** Finds out how much of the cancelled order was filled. `freeAt` is the time when that order was cancelled. */
export async function filledInTheEnd(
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
