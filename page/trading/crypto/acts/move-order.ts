import type { CryptoSymbolRule } from "../../../state/server/crypto-types";
import { t } from "../../../texts";
import { plainNumber } from "../../../ui/decimal";
import { tellFault } from "../../commands/tell-outcome";
import { formatCryptoPrice } from "../figures";
import { checkedAs, type OrderCheck, validateFuturesOrder, validatePlanOrder } from "../order-rules";
import { atOnceText, fillsAtOnce } from "../orders/at-once";
import { type ChartOrderLine, type ChartPlanLine, isPurchase, openSize } from "../orders/order-lines";
import { ruleOf } from "../pair/kept-rules";
import { dropOldPrices, type PairPricesStore, priceOf } from "../positions/pair-prices";
import type { RiskGates } from "../risk/use-risk-gates";
import type { CancelCommand, ExchangeCommand } from "../sending/exchange-commands";
import { replaceOrder } from "../sending/replace-order";
import { pressExchangeAction } from "../sending/send-exchange-command";
import { isAhead, passedText } from "../stops/trigger-look";
import { futuresOrder } from "./take-away";

interface Pair {
  exchange: string;
  pair: string;
}

/** The fields that every new order gets: the exchange, and the user's consent to trade on an untested exchange. */
type More = { exchange: string; unverified_acknowledged?: true };

/** An open order that the user wants to move to another price. */
export interface Move extends Pair {
  cancel: CancelCommand;
  /**
   * The number of coins that weren't filled yet when the user was asked. If more coins are filled before the order is
   * moved, the new order is smaller.
   */
  size: number;
  /** Returns the new order for this number of coins. */
  order(size: number, rule: CryptoSymbolRule, more: More): OrderCheck<ExchangeCommand>;
  /** Only set for a limit order. Used to warn the user if the market would fill the order at once at the new price. */
  limit?: { buys: boolean; price: number };
  /** True if the order opens a leveraged position or enlarges one. */
  isLeveraged: boolean;
  question: string;
  /** The message after a successful move. */
  done: string;
  /** Says that the old order was cancelled. Shown if the state of the new order is unclear. */
  gone: string;
  /** The key of the message if the old order was cancelled, but the new one was not placed. */
  lost: string;
}

interface Asker {
  panelId: string;
  gates: Pick<RiskGates, "withCommunityAck" | "withLeverageAck" | "communityFlag">;
  prices: PairPricesStore;
  /** Asks the user. `isAtOnce` is true if the market would fill the order at once, and null if that isn't known. */
  ask(question: string, yes: () => void, isAtOnce: boolean | null): void;
}

/**
 * Moves an order to another price after asking the user. If `move` is a string, it says why the order can't be moved.
 * The market price may change while the user reads the question. If the market would then fill the order at once, but
 * the question didn't say so, the user is asked again.
 */
export function moveOrder(move: Move | string, asker: Asker, asked?: boolean | null): void {
  if (typeof move === "string") return void tellFault(asker.panelId, move, null);
  dropOldPrices();
  const { limit, question, isLeveraged } = move;
  const { ask, gates, prices } = asker;
  const isAtOnce = limit ? fillsAtOnce(limit.buys, limit.price, prices.getState()) : false;
  if (asked === undefined || (isAtOnce && !asked)) {
    const text = [question, atOnceText(isAtOnce)].join(" ").trim();
    return void ask(text, () => moveOrder(move, asker, isAtOnce), isAtOnce);
  }
  const run = () => void send(move, asker, isAtOnce);
  gates.withCommunityAck(() => (isLeveraged ? gates.withLeverageAck(run) : run()));
}

async function send(move: Move, asker: Asker, isAtOnce: boolean | null, isWanted = false): Promise<void> {
  const { exchange, pair, cancel, size, done, gone, lost } = move;
  const { panelId, gates } = asker;
  const rule = ruleOf(exchange, pair, cancel.kind === "cancel" ? cancel.request.market : "futures");
  if (!rule) return tellFault(panelId, t("chartHandel.regelFehlt"), null);
  const order = (coins: number) => move.order(coins, rule, { exchange, ...gates.communityFlag() });
  const shown = order(size);
  if (!shown.ok) return tellFault(panelId, t(`cryptoTrade.err.${shown.errorKey}`), null);
  const press = { panelId, isWanted, onWanted: () => void send(move, asker, isAtOnce, true) };
  await pressExchangeAction(shown.body, press, (pressedAt) =>
    replaceOrder({
      pressedAt,
      cancel,
      order,
      panelId,
      done: () => (isAtOnce ? t("cryptoTrade.orderPlaced") : done),
      lost: (grund) => t(lost, { grund }),
      unclear: (hint) => `${gone} ${hint}`,
    }),
  );
}

/** Returns how to move a futures order to the price `to`, or a text that says why the order can't be moved there. */
export function movedLine(
  place: Pair,
  line: ChartOrderLine | ChartPlanLine,
  to: number,
  prices: PairPricesStore,
): Move | string {
  const { exchange, pair: symbol } = place;
  const digits = ruleOf(exchange, symbol, "futures")?.pricePrecision;
  const { cancel, done: gone } = futuresOrder(exchange, symbol, line, digits);
  const action = line.art === "schliessen" ? "close" : "open";
  const terms = { symbol, side: line.seite, action, leverageAcknowledged: true } as const;
  const common = { ...place, cancel, gone, isLeveraged: action === "open" };
  const written = (price: number) => formatCryptoPrice(price, digits);
  if (!("trigger" in line)) {
    const size = openSize(line);
    const values = { von: written(line.preis), nach: written(to), menge: plainNumber(size) };
    return {
      ...common,
      size,
      limit: { buys: isPurchase(line), price: to },
      order: (coins, rule, more) => {
        const check = validateFuturesOrder({ ...terms, rule, orderType: "limit", price: to, size: coins });
        return checkedAs(check, (order) => ({ kind: "order", request: { ...order, ...more } }));
      },
      question: t("chartOrder.frageVerschieben", values),
      done: t("chartOrder.verschoben", values),
      lost: "chartOrder.storniertNichtNeu",
    };
  }
  const { orderType, trigger, executePrice, menge: size } = line;
  const price = priceOf(prices.getState());
  if (price === null) return t("trade.priceWaiting");
  // The trigger must stay on the same side of the market price. On the other side, a stop would no longer be a stop.
  const waitsForRise = trigger > price;
  if (!isAhead(to, waitsForRise, price)) return passedText(to, price);
  const values = { von: written(trigger), nach: written(to), menge: plainNumber(size) };
  // Keep the distance between trigger and limit. A distant limit lets a stop be filled even if the price falls fast.
  const executeOffset = executePrice === null ? 0 : executePrice - trigger;
  return {
    ...common,
    size,
    order: (coins, rule, more) => {
      const check = validatePlanOrder({ ...terms, rule, orderType, triggerPrice: to, executeOffset, size: coins });
      return checkedAs(check, (order) => ({ kind: "plan", request: { ...order, ...more }, waitsForRise }));
    },
    question: t("chartOrder.fragePlanVerschieben", values),
    done: t("chartOrder.planVerschoben", values),
    lost: "chartOrder.planGeloeschtNichtNeu",
  };
}
