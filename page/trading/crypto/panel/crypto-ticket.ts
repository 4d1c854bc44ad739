import { tradedCoinOf } from "../../../feeds/base-coin";
import type { CryptoMarket } from "../../../state/accounts/symbols/crypto-catalogue";
import { positiveOrNull } from "../../../state/numbers";
import type {
  CryptoFuturesOrderRequest,
  CryptoSpotOrderRequest,
  CryptoSymbolRule,
  FuturesAccountMeta,
} from "../../../state/server/crypto-types";
import { type NumberFault, type NumberRules, readTyped, type Typed } from "../../../ui";
import { plainNumber } from "../../../ui/decimal";
import { saleTerms } from "../acts/sell-coins";
import { marginModeOf } from "../liquidation/planned-liquidation";
import { type OrderErrorKey, restFault, validateFuturesOrder, validateSpotOrder } from "../order-rules";
import { convertOrderSize } from "../size-conversion";
import { amountRules } from "../typed-amount";
import type { CryptoForm } from "./crypto-form";

/** Everything that an order of the panel is made of. What the panel shows is reckoned from the same record. */
export interface CryptoTicket {
  pair: string;
  market: CryptoMarket;
  unit: "usd" | "coin";
  form: CryptoForm;
  /** Null when they were never read. */
  rule: CryptoSymbolRule | null;
  /** Null for an account without futures. */
  account: FuturesAccountMeta | null;
  /** Between bid and ask; null while no quote of now is known. */
  mid: number | null;
}

type CryptoBody = CryptoSpotOrderRequest | CryptoFuturesOrderRequest;
export type TicketOrder =
  | { ok: true; body: CryptoBody }
  /** `why`: of a field that holds no number. */
  | { ok: false; errorKey: OrderErrorKey | "leverageUnknown"; why?: NumberFault };

/** The order as it would leave now. */
export function orderOf(ticket: CryptoTicket): TicketOrder {
  const { pair: symbol, market, form, rule } = ticket;
  const { orderType, side, spotSide } = form;
  if (market === "futures" && sizeFactor(ticket) === null) return { ok: false, errorKey: "leverageUnknown" };
  const [limit, amount] = [typedLimit(ticket), typedAmount(ticket)];
  if (limit.is === "fault") return { ok: false, errorKey: "priceInvalid", why: limit.why };
  if (amount.is === "fault") return { ok: false, errorKey: "amountInvalid", why: amount.why };
  const isSpending = isSpotMarketBuy(ticket);
  const size = orderSize(ticket, isSpending ? "quote" : "coin");
  if (size === null) return { ok: false, errorKey: "amountInvalid" };
  if (isSaleOfCoins(ticket))
    return saleTerms({ symbol, size, ...(orderType === "limit" && { price: form.limitPrice }) }, rule);
  if (!rule) return { ok: false, errorKey: "symbolStatusUnknown" };
  const common = { symbol, orderType, rule, ...(orderType === "limit" && { price: form.limitPrice }) };
  if (market === "spot")
    return validateSpotOrder({ ...common, side: spotSide, ...(isSpending ? { quoteSize: size } : { size }) });
  return validateFuturesOrder({ ...common, side, action: "open", size, leverageAcknowledged: true });
}

/** Spends USDT; every other order is sized in coins. */
export const isSpotMarketBuy = ({ market, form }: Pick<CryptoTicket, "market" | "form">): boolean =>
  market === "spot" && form.orderType === "market" && form.spotSide === "buy";

/** The way out of a coin. Its size is known without any price. */
export const isSaleOfCoins = ({ market, form, unit }: CryptoTicket): boolean =>
  market === "spot" && form.spotSide === "sell" && unit === "coin";

/** Whether the order depends on the price of now: by its size, or as it takes a risk at whatever the market is. */
export const isPriced = (ticket: CryptoTicket): boolean =>
  ticket.unit === "usd" || (ticket.form.orderType === "market" && !isSaleOfCoins(ticket));

/** Why the pair can't be traded as the ticket says. */
export const restFaultOf = ({ rule, market, form }: CryptoTicket): OrderErrorKey | null =>
  restFault(rule, market === "spot" && form.spotSide === "sell", form.orderType === "limit");

export const baseCoinOf = ({ rule, pair }: Pick<CryptoTicket, "rule" | "pair">): string =>
  rule?.baseCoin || tradedCoinOf(pair);

/** At which the size is reckoned: the limit price once it can be read, else the price now. */
export function entryPrice({
  market,
  unit,
  form,
  mid,
}: Pick<CryptoTicket, "market" | "unit" | "form" | "mid">): number | null {
  const typed = typedLimit({ form, mid });
  const limit = typed.is === "number" ? positiveOrNull(typed.value) : null;
  const isSale = market === "spot" ? form.spotSide === "sell" : form.side === "short";
  if (limit === null || (mid === null && isSale && unit === "usd")) return mid;
  // Beyond the market it is filled at the market: a sale reckoned at "5000" for 50,000 would be ten times as large.
  return isSale ? Math.max(limit, mid ?? 0) : limit;
}

export const typedAmount = ({ form, unit }: Pick<CryptoTicket, "form" | "unit">): Typed =>
  readTyped(form.amount, amountRules(unit));

/** A price typed as "112.208" for 112,208 would sell a thousand times as many coins. */
export const limitRules = (mid: number | null): NumberRules => ({ min: 0, near: mid });

/** Empty for an order at the market price. */
export const typedLimit = ({ form, mid }: Pick<CryptoTicket, "form" | "mid">): Typed =>
  readTyped(form.orderType === "limit" ? form.limitPrice : "", limitRules(mid));

/** Null while the account's leverage isn't known. */
export function accountLeverage(
  account: FuturesAccountMeta | null | undefined,
  side: CryptoForm["side"],
): number | null {
  const { cross, [side]: own } = account?.leverage ?? {};
  return positiveOrNull(marginModeOf(account?.marginMode) === "crossed" ? cross : own);
}

/** By what an amount is multiplied: USD are the margin of a futures position, and its value is that times the leverage. */
function sizeFactor({ market, unit, account, form }: Omit<CryptoTicket, "rule" | "mid">): number | null {
  return market === "futures" && unit === "usd" ? accountLeverage(account, form.side) : 1;
}

/** The size that the typed amount comes to, as a text; null when it comes to nothing. */
export function orderSize(ticket: CryptoTicket, to: "coin" | "quote"): string | null {
  const factor = typedAmount(ticket).is === "number" ? sizeFactor(ticket) : null;
  if (factor === null) return null;
  const precision = to === "quote" ? 2 : (ticket.rule?.quantityPrecision ?? 8);
  const amount = Number(ticket.form.amount) * factor;
  const size = convertOrderSize(amount, ticket.unit, to, { price: entryPrice(ticket), precision });
  return size.ok ? plainNumber(size.native) : null;
}

const LEVERAGE_OPTIONS = [1, 2, 3, 5, 10, 15, 20, 25, 50, 75, 100, 125, 150] as const;

/** Up to what the exchange allows for the pair, that included. */
export function leverageOptions(maxLeverage: number | undefined): number[] {
  const max = Math.max(1, Math.floor(maxLeverage ?? 1) || 1);
  return [...new Set([...LEVERAGE_OPTIONS.filter((leverage) => leverage <= max), max])];
}

/** The chosen one, as far as the pair allows it. */
export const chosenLeverage = ({ form, rule }: Pick<CryptoTicket, "form" | "rule">): number =>
  Math.min(form.leverage, leverageOptions(rule?.maxLeverage).at(-1) ?? 1);

/** What the form starts with for another pair: the account's leverage, else what was chosen before. */
export function firstLeverage(account: FuturesAccountMeta | null | undefined, chosen: number, max = 1): number {
  const { cross = 0, long = 0 } = account?.leverage ?? {};
  const own = marginModeOf(account?.marginMode) === "crossed" ? cross : long;
  return Math.min(Math.max(1, own >= 1 ? Math.round(own) : chosen || 5), Math.max(1, max));
}

export interface OrderFees {
  taker: number;
  /** Null where the exchange names none. */
  maker: number | null;
}

/** Of the planned order, in USDT; null while it has no size, price or fee. */
export function orderFees(ticket: CryptoTicket): OrderFees | null {
  const { takerFeeRate, makerFeeRate } = ticket.rule ?? {};
  const value = Number(orderSize(ticket, "coin")) * (entryPrice(ticket) ?? 0);
  if (!(value > 0) || typeof takerFeeRate !== "number") return null;
  return { taker: value * takerFeeRate, maker: typeof makerFeeRate === "number" ? value * makerFeeRate : null };
}

/** A reckoned amount, short enough to be read: its first four digits say enough. */
export const significant = (amount: number): string => plainNumber(Number(amount.toPrecision(4)));
