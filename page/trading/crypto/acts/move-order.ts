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

/** What requests say of the account. */
type More = { exchange: string; unverified_acknowledged?: true };

/** An order that waits at an exchange, and is to wait at another price. */
export interface Move extends Pair {
  cancel: CancelCommand;
  /** In coins, as it is shown. */
  size: number;
  /** The new one over this many coins. */
  order(size: number, rule: CryptoSymbolRule, more: More): OrderCheck<ExchangeCommand>;
  /** Of a limit order: the market may take it at once there. */
  limit?: { buys: boolean; price: number };
  /** It opens a position, or adds to one. */
  isLeveraged: boolean;
  question: string;
  /** What to say once it waits there, and of the old one alone. */
  done: string;
  gone: string;
  /** The text for a new order that isn't there. */
  lost: string;
}

interface Asker {
  panelId: string;
  gates: Pick<RiskGates, "withCommunityAck" | "withLeverageAck" | "communityFlag">;
  prices: PairPricesStore;
  /** Asks the user. `isAtOnce`: the market would take it, in place of letting it wait; null while nobody can say. */
  ask(question: string, yes: () => void, isAtOnce: boolean | null): void;
}

/**
 * Has an order wait at another price, from whatever place; a text says why it can't. That the market would take it at once is
 * asked about anew where it came to that meanwhile.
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

/** An order of the futures market, or why it can't wait there. */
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
  // It goes on waiting on its side of the price: from the other one a stop would be no stop.
  const waitsForRise = trigger > price;
  if (!isAhead(to, waitsForRise, price)) return passedText(to, price);
  const values = { von: written(trigger), nach: written(to), menge: plainNumber(size) };
  // The question names the trigger alone. A limit that was set further away, so that a stop is filled in a fall, stays so.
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
