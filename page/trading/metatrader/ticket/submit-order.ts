import { nameOfAccount } from "../../../state/accounts/account-name";
import { isNearer } from "../../../state/numbers";
import { accountInTicket } from "../../../state/trade-route/open-tickets";
import { t } from "../../../texts";
import { formatLots } from "../../../ui";
import { askFirst } from "../../commands/ask-first";
import {
  answerQuestions,
  CommandsStore,
  forgetPress,
  isSamePress,
  notePress,
  runningAt,
  warningAt,
  whileFree,
} from "../../commands/running-commands";
import { correctIgnoredPress, tellFault, tellIgnoredPress } from "../../commands/tell-outcome";
import { targetOf } from "../sending/command-target";
import { type MtCommandTarget, newOrderCommandId, placeMtOrder } from "../sending/mt-commands";
import { commandName, sendCommand, sideName } from "../sending/send-command";
import { quoteAsRead } from "./order-prices";
import { type CheckedOrder, checkOrder, midOf, type Ticket } from "./order-ticket";
import { changeTicketForm, NO_LINES } from "./ticket-forms";
import { type TicketSource, ticketOf } from "./use-ticket";

/** An order as the screen showed it when the user pressed the button or key. */
export interface PressedOrder extends CheckedOrder {
  account: string;
  symbol: string;
  side: "buy" | "sell";
  mode: Ticket["mode"];
  price: number;
}

export interface OrderPress {
  side: "buy" | "sell";
  source: TicketSource;
  /**
   * True for an order from the menu, the toolbar or a keyboard shortcut. Keys that are held down repeat, but must send
   * only one order.
   */
  isShortcut?: boolean;
  /** The order that the user was asked about, and has confirmed. */
  asked?: PressedOrder;
  /** Called if the user sends `order` despite a warning. Must call `submitMtOrder` again, with `order` as `asked`. */
  onWanted: (order: PressedOrder) => void;
}

/** Sends the ticket's order for this side, unless another order for this account and symbol is still being sent. */
export async function submitMtOrder(press: OrderPress): Promise<void> {
  const { side, source, isShortcut, asked, onWanted } = press;
  const { panelId, symbol } = source;
  const conn = source.connection && targetOf(source.connection);
  if (!conn) return;
  const ticket = ticketOf(source);
  const place = { account: conn.connectionId, symbol };
  const button = { ...place, side };
  const isSame = isSamePress(button);
  const running = runningAt(CommandsStore.getState(), place);
  if (isShortcut && (isSame || running)) notePress(button);
  // Two presses within a moment count as one order. The user may have wanted a second order, so say that it wasn't
  // sent.
  const order = `${sideName(side)} ${symbol}`;
  if (running || isSame) return tellIgnoredPress(panelId, order, running !== undefined && running.side !== side);
  const checked = pressedFor(side, ticket);
  if ("fault" in checked) return void tellFault(panelId, t(checked.fault, checked.values));

  const price = ticket.prices.quote ? midOf(ticket.prices.quote) : 0;
  const warning = warningAt(place);
  const now: PressedOrder = { ...button, ...checked, mode: ticket.mode, price };
  if (asked && !isStill(asked, now)) return void tellFault(panelId, t("trade.ticketChanged"));
  if (warning && !asked) {
    const command = commandName({ ...now, action: "order", size: now.volume });
    return askFirst(panelId, { place, warning, command, onYes: () => onWanted(now) });
  }
  const closeAnswered = answerQuestions(place);
  notePress(button);
  // Neither a double click nor a held key alternates between the sides. So who buys again after a sale means it.
  forgetPress({ ...place, side: side === "buy" ? "sell" : "buy" });
  await whileFree(place, { action: "order", side }, async () => {
    // If the user had to confirm the order, send the lots that the question showed: the calculated lots may have
    // changed slightly since. The stop is still the same (see `isStill`), and the target is the one that the ticket
    // shows now.
    const isRefused = await send(source, conn, asked ? { ...now, volume: asked.volume } : now);
    if (!isRefused) {
      closeAnswered();
      correctIgnoredPress(panelId, order);
    } else if (!isShortcut) forgetPress(button);
  });
}

const MANY_MORE = 1.2;

/**
 * Returns the order that the ticket shows now. If the lots are calculated from the risk and the price is near the stop,
 * a small price move can turn one lot into ten. So if the lots have just become much larger, returns the order with the
 * lots of a moment ago, because the user can't have read the new ones yet. If no order was possible a moment ago,
 * returns the reason.
 */
function pressedFor(side: "buy" | "sell", ticket: Ticket): ReturnType<typeof checkOrder> {
  const { prices } = ticket;
  const now = checkOrder(side, ticket);
  if ("fault" in now) return now;
  const read = checkOrder(side, { ...ticket, prices: { ...prices, quote: quoteAsRead(prices) } });
  if ("fault" in read) return read;
  return now.volume > read.volume * MANY_MORE ? { ...now, volume: read.volume } : now;
}

/** Resolves to true if the order certainly wasn't carried out. */
async function send(source: TicketSource, conn: MtCommandTarget, order: PressedOrder): Promise<boolean> {
  const { panelId } = source;
  const { account, symbol, side, volume, sl, tp, mode } = order;
  const id = newOrderCommandId();
  /** Returns the symbol, followed by the account's name if the panel has switched to another account since. */
  const place = () => {
    const isOther = (accountInTicket(panelId) ?? account) !== account;
    return isOther ? `${symbol} · ${nameOfAccount(account, account)}` : symbol;
  };
  const { result } = await sendCommand(
    {
      id,
      panelId,
      account,
      action: "order",
      symbol,
      side,
      size: volume,
      done: ({ message }) =>
        t("trade.feedbackSuccess", { side: sideName(side), volume: formatLots(volume), symbol: place(), message }),
    },
    (sending) => placeMtOrder({ ...sending, conn, symbol, side, volume, sl, tp }),
  );
  if (result === "done" && mode === "risk") changeTicketForm(source, NO_LINES);
  return result === "refused" || result === "unsent";
}

/** By what share the price and the lots may change while the user is asked to confirm the order. */
const PRICE_MAY_MOVE = 0.002;
const LOTS_MAY_MOVE = 0.05;

/** Returns true if the ticket still contains the order that the user was asked to confirm. */
function isStill(asked: PressedOrder, now: PressedOrder): boolean {
  const isSame = (["account", "symbol", "side", "mode", "sl"] as const).every((field) => asked[field] === now[field]);
  return (
    isSame &&
    isNearer(asked.price, now.price, asked.price * PRICE_MAY_MOVE) &&
    isNearer(asked.volume, now.volume, Math.max(asked.volume * LOTS_MAY_MOVE, 1e-9))
  );
}
