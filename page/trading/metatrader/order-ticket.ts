import { positiveOrNull, roundToDigits } from "../../state/numbers";
import type { BidAsk } from "../../state/prices/ticks-normalize";
import type { TradeMode } from "../../state/settings-store";
import { plainNumber } from "../../ui/decimal";
import type { OrderDraft } from "./order-draft-store";
import type { OrderPrices } from "./order-prices";
import { computeRiskLot, type RiskLotResult } from "./risk-lot";
import { isOnItsSide, levelDistance } from "./sl-tp-maths";
import type { SwingLevels } from "./swing-levels-store";
import { pipSize, pipValuePerLot, roundLots } from "./symbol-maths";
import type { SymbolTerms } from "./symbol-records";
import type { TradeDirection, TradeLines } from "./trade-lines-store";

export type RiskAmountUnit = "percent" | "currency";

/** What the user typed, as texts. */
export interface TicketForm {
  lot: string;
  riskPercent: string;
  riskAmount: string;
  riskUnit: RiskAmountUnit;
  rr: string;
  direction: TradeDirection;
}

export const TICKET_START: TicketForm = {
  lot: "0.10",
  riskPercent: "1.0",
  riskAmount: "50",
  riskUnit: "percent",
  rr: "2",
  direction: "long",
};

/** Everything that an order is made of, as it stands on the screen. */
export interface Ticket {
  mode: TradeMode;
  symbol: string;
  form: TicketForm;
  prices: OrderPrices;
  lines: TradeLines;
  draft: OrderDraft;
  terms: SymbolTerms;
  /** The account is known not to offer the symbol. */
  unlisted: boolean;
}

export interface CheckedOrder {
  volume: number;
  sl: number | null;
  tp: number | null;
}

/** The order of a click on this side, or the text key of what stands against it (null when there is nothing to say). */
export function checkOrder(side: "buy" | "sell", ticket: Ticket): CheckedOrder | { fault: string | null } {
  const { quote } = ticket.prices;
  if (ticket.unlisted) return { fault: "trade.feedbackUnlistedSymbol" };
  if (!quote) return { fault: "trade.feedbackWaitingPrice" };
  if (ticket.mode === "classic") return checkClassicOrder(side, ticket, midOf(quote));
  if (!ticket.lines.shown) return { fault: "trade.riskShowFirst" };
  const { lot, blocked, slPrice, tpPrice } = sizeByRisk(directionOf(side), ticket);
  if (blocked || !lot || lot <= 0) return { fault: "trade.riskCannotTrade" };
  return { volume: lot, sl: slPrice, tp: positiveOrNull(tpPrice) };
}

function checkClassicOrder(
  side: "buy" | "sell",
  { form, draft }: Ticket,
  mid: number,
): CheckedOrder | { fault: string | null } {
  const volume = classicLot(form.lot);
  if (volume === null) return { fault: null };
  const sl = positiveOrNull(Number(draft.sl));
  const tp = positiveOrNull(Number(draft.tp));
  const direction = directionOf(side);
  const fault = levelFault("sl", sl, direction, mid) ?? levelFault("tp", tp, direction, mid);
  return fault ? { fault } : { volume, sl, tp };
}

/** The text key of a level that lies on the wrong side of the price. */
export function levelFault(
  level: "sl" | "tp",
  price: number | null,
  direction: TradeDirection,
  mid: number | null,
): string | null {
  if (price === null || !mid || mid <= 0) return null;
  if (isOnItsSide(level, direction === "long", price, mid)) return null;
  return `trade.feedback${level === "sl" ? "Sl" : "Tp"}Side${direction === "long" ? "Buy" : "Sell"}`;
}

export const directionOf = (side: "buy" | "sell"): TradeDirection => (side === "buy" ? "long" : "short");

export const midOf = ({ bid, ask }: BidAsk): number => (bid + ask) / 2;

export const classicLot = (text: string): number | null => positiveOrNull(roundLots(Number(text)));

/** The risk-sized order of one side, with the stop that sized it. */
export function sizeByRisk(
  direction: TradeDirection,
  ticket: Omit<Ticket, "mode" | "draft" | "unlisted">,
): RiskLotResult {
  const { symbol, form, prices, lines, terms } = ticket;
  const { quote, marginLong, marginShort, freeMargin, balance } = prices;
  const levelOf = (price: number | null) => (price === null ? null : roundToDigits(price, terms.digits));
  const result = computeRiskLot(direction, {
    longSl: levelOf(lines.longSl),
    shortSl: levelOf(lines.shortSl),
    entryAsk: quote?.ask ?? Number.NaN,
    entryBid: quote?.bid ?? Number.NaN,
    pip: pipSize(symbol),
    pipVal: pipValuePerLot(symbol),
    rr: positiveOrNull(Number(form.rr)) ?? 1,
    riskAmount: riskMoney(form, balance),
    vmin: terms.volumeMin || 0.01,
    vstep: terms.volumeStep || 0.01,
    vmax: terms.volumeMax,
    marginPerLotLong: marginLong,
    marginPerLotShort: marginShort,
    freeMargin,
    manualLot: positiveOrNull(Number(form.lot)),
  });
  const { slPrice } = result;
  // No account takes a stop at or below 0: the order would go out without the stop that its lot was sized by.
  if (slPrice !== null && slPrice <= 0) return unsendable(result, "slWrongSide");
  if (slPrice !== null && !result.blocked && quote && isReached(direction, slPrice, quote, terms))
    return unsendable(result, "slAtMarket");
  const tpPrice = positiveOrNull(levelOf(result.tpPrice));
  // A sale can't win more than the whole price.
  return { ...result, tpPrice, reward: tpPrice === null ? null : result.reward };
}

const unsendable = (result: RiskLotResult, adjust: RiskLotResult["adjust"]): RiskLotResult => ({
  ...result,
  lot: null,
  actualRisk: null,
  reward: null,
  tpPrice: null,
  adjust,
  blocked: true,
});

/**
 * A stop ends a position at the other side of the spread than it began. One within the spread would end it at once, and
 * so short a distance sizes a huge lot.
 */
function isReached(
  direction: TradeDirection,
  sl: number,
  { bid, ask }: BidAsk,
  { stopDistance }: SymbolTerms,
): boolean {
  const room = direction === "long" ? bid - sl : sl - ask;
  return room <= 0 || room < stopDistance;
}

function riskMoney({ riskUnit, riskPercent, riskAmount }: TicketForm, balance: number | null): number | null {
  if (riskUnit === "currency") return positiveOrNull(Number(riskAmount));
  const percent = positiveOrNull(Number(riskPercent));
  return percent === null || balance === null ? null : (balance * percent) / 100;
}

const GUIDE_PIPS = 20;
const SWING_PIPS = 5;
/** Where pips are larger than the price, as on cheap coins. */
const GUIDE_SHARE = 0.01;

/** Where the two stop-loss lines first stand: behind the last swings, else, or when those are too near, at a fixed distance. */
export function firstGuideLines(
  symbol: string,
  mid: number,
  { swingLow, swingHigh }: SwingLevels,
  digits: number,
): { longSl: number; shortSl: number } {
  const away = (pips: number) => {
    const distance = pips * pipSize(symbol);
    return distance < mid ? distance : mid * GUIDE_SHARE;
  };
  const margin = away(SWING_PIPS);
  const support = swingLow !== null && swingLow > 0 ? swingLow - margin : 0;
  const resistance = swingHigh !== null && swingHigh > 0 ? swingHigh + margin : 0;
  return {
    longSl: roundToDigits(support > 0 && support <= mid - margin ? support : mid - away(GUIDE_PIPS), digits),
    shortSl: roundToDigits(resistance >= mid + margin ? resistance : mid + away(GUIDE_PIPS), digits),
  };
}

export const formatAmount2 = (value: number | null | undefined): string =>
  typeof value === "number" && Number.isFinite(value) ? value.toFixed(2) : "—";

/** All decimals that are sent, and at least two. */
export const formatLot = (lots: number): string =>
  plainNumber(lots).replace(/^(\d+)(?:\.(\d*))?$/, (_, whole, part = "") => `${whole}.${part.padEnd(2, "0")}`);

/** What a click on this side would send, for the face of its button; null while it would send nothing. */
export function previewOrder(side: "buy" | "sell", ticket: Ticket): { volume: number; risk: number | null } | null {
  const { mode, symbol, form, prices, lines, draft } = ticket;
  if (!prices.quote) return null;
  if (mode === "risk") {
    if (!lines.shown) return null;
    const { lot, blocked, actualRisk } = sizeByRisk(directionOf(side), ticket);
    return blocked || !lot ? null : { volume: lot, risk: actualRisk };
  }
  const volume = classicLot(form.lot);
  if (volume === null) return null;
  const sl = positiveOrNull(Number(draft.sl));
  const mid = midOf(prices.quote);
  const isFitting = levelFault("sl", sl, directionOf(side), mid) === null;
  const distance = isFitting ? levelDistance(mid, sl, symbol, 0, volume) : null;
  return { volume, risk: distance?.amount ?? null };
}
