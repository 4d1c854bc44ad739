import { type PriceGrid, type SymbolTerms, toPriceStep } from "../../../state/accounts/symbols/symbol-records";
import { positiveOrNull } from "../../../state/numbers";
import type { BidAsk } from "../../../state/prices/ticks-normalize";
import type { TradeMode } from "../../../state/settings-store";
import type { TextValues } from "../../../texts";
import { typedPrice } from "../../../ui/decimal";
import { isFarStop } from "../../far-stop";
import { type RiskLotAdjust, type RiskTicket, sizeByRisk } from "../maths/risk-lot";
import { isOnItsSide, isReached, moneyAtLevel } from "../maths/sl-tp-maths";
import { type FormNumber, readForm, type TicketForm, type TradeDirection } from "./ticket-forms";
import { lotFault, typedLots } from "./typed-lots";

/** Everything from which an order is made, as the screen shows it. */
export interface Ticket extends RiskTicket {
  symbol: string;
  mode: TradeMode;
  /** True if the account's symbol list doesn't contain the symbol, or isn't loaded yet. */
  unlisted: boolean;
  /** True if the market is closed, so that the account would reject every order. */
  isMarketClosed: boolean;
}

export interface CheckedOrder {
  volume: number;
  sl: number | null;
  tp: number | null;
}

export interface OrderFault {
  /** The text key of the message. */
  fault: string;
  values?: TextValues;
}

/** Returns the order that a click on this side sends, or the reason why no order can be sent. */
export function checkOrder(side: "buy" | "sell", ticket: Ticket): CheckedOrder | OrderFault {
  const { quote } = ticket.prices;
  if (ticket.unlisted) return { fault: "trade.feedbackUnlistedSymbol" };
  if (!quote) return { fault: "trade.feedbackWaitingPrice" };
  if (ticket.isMarketClosed) return { fault: "trade.marketClosed" };
  if (ticket.mode === "classic") return checkClassicOrder(side, ticket, quote);
  if (!ticket.form.linesShown) return { fault: "trade.riskShowFirst" };
  const { adjust, lot, blocked, slPrice, tpPrice } = sizeByRisk(directionOf(side), ticket);
  if (blocked || !lot || lot <= 0) return faultBehind(adjust, ticket) ?? { fault: "trade.riskCannotTrade" };
  return { volume: lot, sl: slPrice, tp: positiveOrNull(tpPrice) };
}

function checkClassicOrder(side: "buy" | "sell", { form, terms }: Ticket, quote: BidAsk): CheckedOrder | OrderFault {
  const volume = typedLots(form, terms);
  if (volume === null) return faultOfLots(form, terms);
  const sl = draftLevel(form.sl, terms);
  const tp = draftLevel(form.tp, terms);
  const direction = directionOf(side);
  const fault = levelFault("sl", sl, direction, quote, terms) ?? levelFault("tp", tp, direction, quote, terms);
  return fault ? { fault } : { volume, sl, tp };
}

/** Returns what is wrong with the typed number that prevents an order by risk. Null if there is another reason. */
export const faultBehind = (adjust: RiskLotAdjust, ticket: RiskTicket): OrderFault | null =>
  typedFault(ticket, fieldBehind(adjust, ticket.form));

/** Returns the field whose missing or invalid number prevents the order. Null if there is another reason. */
function fieldBehind(adjust: RiskLotAdjust, { riskUnit }: TicketForm): FormNumber | "lot" | null {
  if (adjust === "noReward") return "rr";
  if (adjust === "noRisk") return riskUnit === "percent" ? "riskPercent" : "riskAmount";
  return adjust === "noSl" || adjust === "noMoveValue" ? "lot" : null;
}

function typedFault({ form, terms }: RiskTicket, field: FormNumber | "lot" | null): OrderFault | null {
  if (field === "lot") return faultOfLots(form, terms);
  const typed = field && readForm(form, field);
  return typed?.is === "fault" ? { fault: `typed.${typed.why.art}`, values: { ...typed.why } } : null;
}

const faultOfLots = (form: TicketForm, terms: SymbolTerms): OrderFault =>
  lotFault(form, terms) ?? { fault: "trade.lotMissing" };

/**
 * Returns the stop or target as it is sent, rounded to the price step. A price that would become 0 stays unchanged, so
 * that the broker rejects it.
 */
export function draftLevel(text: string, grid: PriceGrid): number | null {
  const price = positiveOrNull(Number(text));
  return price && (toPriceStep(price, grid) || price);
}

export function draftText(text: string, grid: PriceGrid): string {
  const level = draftLevel(text, grid);
  return level === null || level === Number(text) ? text : typedPrice(level, grid.digits);
}

/**
 * Returns the text key of the error if the stop or target is on the wrong side of the price, or if the stop is too
 * close to the price or too far away. A target within the spread is on the wrong side, because the position would close
 * with a loss.
 */
export function levelFault(
  level: "sl" | "tp",
  price: number | null,
  direction: TradeDirection,
  quote: BidAsk | null,
  terms: Pick<SymbolTerms, "stopDistance">,
): string | null {
  if (price === null || !quote) return null;
  const market = level === "sl" ? midOf(quote) : fillPrice(direction, quote);
  if (isOnItsSide(level, direction === "long", price, market)) {
    if (level === "tp") return null;
    if (isFarStop(price, market)) return "trade.feedbackSlTooFar";
    return isReached(direction, price, quote, terms) ? "trade.risk2.slAtMarket" : null;
  }
  return `trade.feedback${level === "sl" ? "Sl" : "Tp"}Side${direction === "long" ? "Buy" : "Sell"}`;
}

export const directionOf = (side: "buy" | "sell"): TradeDirection => (side === "buy" ? "long" : "short");

export const midOf = ({ bid, ask }: BidAsk): number => (bid + ask) / 2;

/** Returns the price at which a market order would be filled with this quote. */
export const fillPrice = (direction: TradeDirection, { bid, ask }: BidAsk): number =>
  direction === "long" ? ask : bid;

/** Returns the lots and the money at risk for an order button's text. Null without a price or valid lots. */
export function previewOrder(side: "buy" | "sell", ticket: Ticket): { volume: number; risk: number | null } | null {
  const { mode, form, prices, terms } = ticket;
  if (!prices.quote) return null;
  if (mode === "risk") {
    if (!form.linesShown) return null;
    const { lot, blocked, actualRisk } = sizeByRisk(directionOf(side), ticket);
    return blocked || !lot ? null : { volume: lot, risk: actualRisk };
  }
  const volume = typedLots(form, terms);
  if (volume === null) return null;
  const sl = draftLevel(form.sl, terms);
  const isFitting = levelFault("sl", sl, directionOf(side), prices.quote, terms) === null;
  const fill = fillPrice(directionOf(side), prices.quote);
  return { volume, risk: isFitting ? moneyAtLevel(fill, sl, volume, prices.moveValue) : null };
}
