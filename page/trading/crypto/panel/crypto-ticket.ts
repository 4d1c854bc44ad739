import { tradedCoinOf } from "../../../feeds/base-coin";
import type { CryptoMarket } from "../../../state/accounts/symbols/crypto-catalogue";
import { positiveOrNull } from "../../../state/numbers";
import type {
  CryptoFuturesOrderRequest,
  CryptoPositionsReply,
  CryptoSpotOrderRequest,
  CryptoSymbolRule,
  FuturesAccountMeta,
} from "../../../state/server/crypto-types";
import { type NumberFault, type NumberRules, readTyped, type Typed } from "../../../ui";
import { plainNumber } from "../../../ui/decimal";
import { saleTerms } from "../acts/sell-coins";
import { floorToDecimals } from "../decimal-text";
import { marginModeOf } from "../liquidation/planned-liquidation";
import { type OrderErrorKey, restFault, validateFuturesOrder, validateSpotOrder } from "../order-rules";
import { convertOrderSize, type SizeConversion } from "../size-conversion";
import { amountRules } from "../typed-amount";
import type { CryptoForm } from "./crypto-form";

/** Everything that an order of the panel depends on. The figures in the panel are calculated from the same data. */
export interface CryptoTicket {
  pair: string;
  market: CryptoMarket;
  unit: "usd" | "coin";
  form: CryptoForm;
  /** Null if the pair's rules were never loaded. */
  rule: CryptoSymbolRule | null;
  /** Null on the spot market, and while the futures account isn't known. */
  account: FuturesAccountMeta | null;
  /** The middle between bid and ask at Bitget. Null while no current price is known. */
  mid: number | null;
  /** What the account holds. Null or undefined if that isn't known. */
  positions?: Pick<CryptoPositionsReply, "spot"> | null;
}

type CryptoBody = CryptoSpotOrderRequest | CryptoFuturesOrderRequest;
export type TicketOrder =
  | { ok: true; body: CryptoBody }
  /** `why` is set if a field doesn't contain a usable number. */
  | { ok: false; errorKey: OrderErrorKey | "leverageUnknown"; why?: NumberFault };

/** Returns the order that the panel would send now, or the reason why nothing can be sent. */
export function orderOf(ticket: CryptoTicket): TicketOrder {
  const { pair: symbol, market, form, rule } = ticket;
  const { orderType, side, spotSide } = form;
  if (market === "futures" && sizeFactor(ticket) === null) return { ok: false, errorKey: "leverageUnknown" };
  const [limit, amount] = [typedLimit(ticket), typedAmount(ticket)];
  if (limit.is === "fault") return { ok: false, errorKey: "priceInvalid", why: limit.why };
  if (amount.is === "fault") return { ok: false, errorKey: "amountInvalid", why: amount.why };
  const isSpending = isSpotMarketBuy(ticket);
  const rounded = roundedSize(ticket, isSpending ? "quote" : "coin");
  if (!rounded?.ok) return { ok: false, errorKey: rounded?.belowMin ? "tooSmall" : "amountInvalid" };
  const size = plainNumber(rounded.native);
  if (isSaleOfCoins(ticket))
    return saleTerms({ symbol, size, ...(orderType === "limit" && { price: form.limitPrice }) }, rule);
  if (!rule) return { ok: false, errorKey: "symbolStatusUnknown" };
  const common = { symbol, orderType, rule, ...(orderType === "limit" && { price: form.limitPrice }) };
  if (market === "spot")
    return validateSpotOrder({ ...common, side: spotSide, ...(isSpending ? { quoteSize: size } : { size }) });
  return validateFuturesOrder({ ...common, side, action: "open", size, leverageAcknowledged: true });
}

/** Returns true for a market purchase on the spot market. Only this kind of order has its size in USDT. */
export const isSpotMarketBuy = ({ market, form }: Pick<CryptoTicket, "market" | "form">): boolean =>
  market === "spot" && form.orderType === "market" && form.spotSide === "buy";

/** Returns true if coins are sold on the spot market and the amount is typed in coins. The size then needs no price. */
export const isSaleOfCoins = ({ market, form, unit }: CryptoTicket): boolean =>
  market === "spot" && form.spotSide === "sell" && unit === "coin";

/**
 * Returns true if the order needs a current price, because its size is typed in USD or because it is a market order. A
 * market sale of coins doesn't need a price, so that the user can always sell.
 */
export const isPriced = (ticket: CryptoTicket): boolean =>
  ticket.unit === "usd" || (ticket.form.orderType === "market" && !isSaleOfCoins(ticket));

/** Returns why the exchange doesn't accept this kind of order for the pair now, or null. */
export const restFaultOf = ({ rule, market, form }: CryptoTicket): OrderErrorKey | null =>
  restFault(rule, market === "spot" && form.spotSide === "sell", form.orderType === "limit");

export const baseCoinOf = ({ rule, pair }: Pick<CryptoTicket, "rule" | "pair">): string =>
  rule?.baseCoin || tradedCoinOf(pair);

/** Returns how much of the coin a spot order can use. Undefined if the account has none, or isn't known. */
export const availableOf = (positions: CryptoTicket["positions"], coin: string): number | undefined =>
  positions?.spot?.assets.find((asset) => asset.coin === coin)?.available;

/** Returns true if the order sells, which also opens a short position. */
export const isSelling = ({ market, form }: Pick<CryptoTicket, "market" | "form">): boolean =>
  market === "spot" ? form.spotSide === "sell" : form.side === "short";

/** Returns the price for calculating the size: the limit price if it is valid, and otherwise the current price. */
export function entryPrice({
  market,
  unit,
  form,
  mid,
}: Pick<CryptoTicket, "market" | "unit" | "form" | "mid">): number | null {
  const typed = typedLimit({ form, mid });
  const limit = typed.is === "number" ? positiveOrNull(typed.value) : null;
  const isSale = isSelling({ market, form });
  if (limit === null || (mid === null && isSale && unit === "usd")) return mid;
  // A sale with a limit below the market price is filled at the market price, so calculate the size from the market
  // price. Example: with a limit of 5,000 and a market price of 50,000, the sale would otherwise be ten times as large
  // as typed.
  return isSale ? Math.max(limit, mid ?? 0) : limit;
}

export const typedAmount = ({ form, unit }: Pick<CryptoTicket, "form" | "unit">): Typed =>
  readTyped(form.amount, amountRules(unit));

/** Returns the rules for a typed limit price. `near` detects a misplaced decimal point, such as 112.208 for 112,208. */
export const limitRules = (mid: number | null): NumberRules => ({ min: 0, near: mid });

/** Reads the limit price. The result is empty for a market order. */
export const typedLimit = ({ form, mid }: Pick<CryptoTicket, "form" | "mid">): Typed =>
  readTyped(form.orderType === "limit" ? form.limitPrice : "", limitRules(mid));

/** Returns the account's leverage for this side. Null if it isn't known. */
export function accountLeverage(
  account: FuturesAccountMeta | null | undefined,
  side: CryptoForm["side"],
): number | null {
  const { cross, [side]: own } = account?.leverage ?? {};
  return positiveOrNull(marginModeOf(account?.marginMode) === "crossed" ? cross : own);
}

type OfMode = Pick<FuturesAccountMeta, "marginMode"> | null | undefined;

/** Returns false if the margin mode has changed since the user saw it, because the user must then see it first. */
export const hasSameMarginMode = (now: OfMode, shown: OfMode): boolean =>
  marginModeOf(now?.marginMode) === marginModeOf(shown?.marginMode);

/**
 * Returns the factor by which the typed amount is multiplied. On the futures market, a typed amount in USD is the
 * margin, so the factor is the leverage. In all other cases, it is 1. Null if the leverage isn't known.
 */
function sizeFactor({ market, unit, account, form }: Omit<CryptoTicket, "rule" | "mid">): number | null {
  return market === "futures" && unit === "usd" ? accountLeverage(account, form.side) : 1;
}

/** Returns the size of the order as a string, calculated from the typed amount. Null if there is no valid size. */
export function orderSize(ticket: CryptoTicket, to: "coin" | "quote"): string | null {
  const size = roundedSize(ticket, to);
  return size?.ok ? plainNumber(size.native) : null;
}

function roundedSize(ticket: CryptoTicket, to: "coin" | "quote"): SizeConversion | null {
  const factor = typedAmount(ticket).is === "number" ? sizeFactor(ticket) : null;
  if (factor === null) return null;
  const precision = to === "quote" ? 2 : (ticket.rule?.quantityPrecision ?? 8);
  const amount = Number(ticket.form.amount) * factor;
  const size = convertOrderSize(amount, ticket.unit, to, { price: entryPrice(ticket), precision });
  const isSaleInUsd = ticket.market === "spot" && isSelling(ticket) && ticket.unit === "usd" && to === "coin";
  const held = availableOf(ticket.positions, baseCoinOf(ticket)) ?? 0;
  const isAll = isSaleInUsd && size.native > held && size.native <= held * ALL_COINS;
  return size.ok && isAll ? { ...size, native: floorToDecimals(held, precision) } : size;
}

/**
 * A user who has bought coins for 30 dollars and sells them for 30 dollars wants to sell all of them. But after the fee
 * and a small price move, the coins are worth a little less. So if the typed amount is at most this factor too high, the
 * order sells all coins. Otherwise, the exchange would refuse the order.
 */
const ALL_COINS = 1.02;

const LEVERAGE_OPTIONS = [1, 2, 3, 5, 10, 15, 20, 25, 50, 75, 100, 125, 150] as const;

/** Returns the leverages to choose from, up to the highest one that the exchange allows for the pair. */
export function leverageOptions(maxLeverage: number | undefined): number[] {
  const max = Math.max(1, Math.floor(maxLeverage ?? 1) || 1);
  return [...new Set([...LEVERAGE_OPTIONS.filter((leverage) => leverage <= max), max])];
}

/** Returns the chosen leverage, or the highest one that the pair allows if that is known and lower. */
export const chosenLeverage = ({ form, rule }: Pick<CryptoTicket, "form" | "rule">): number =>
  rule?.maxLeverage ? Math.min(form.leverage, leverageOptions(rule.maxLeverage).at(-1) ?? 1) : form.leverage;

/**
 * Returns the leverage to preselect for a new pair: the account's leverage, or the one that was chosen before. Not every
 * exchange reports the highest leverage (`max`). Without it, don't preselect a lower one, or the panel would tell the
 * user to set the account to that.
 */
export function firstLeverage(account: FuturesAccountMeta | null | undefined, chosen: number, max?: number): number {
  const { cross = 0, long = 0 } = account?.leverage ?? {};
  const own = marginModeOf(account?.marginMode) === "crossed" ? cross : long;
  return Math.min(Math.max(1, own >= 1 ? Math.round(own) : chosen || 5), Math.max(1, max || Number.POSITIVE_INFINITY));
}

export interface OrderFees {
  taker: number;
  /** Null if the exchange doesn't say how high its maker fee is. */
  maker: number | null;
}

/** Returns the fees of the planned order in USDT. Null if the size, the price or the taker fee isn't known. */
export function orderFees(ticket: CryptoTicket): OrderFees | null {
  const { takerFeeRate, makerFeeRate } = ticket.rule ?? {};
  const value = Number(orderSize(ticket, "coin")) * (entryPrice(ticket) ?? 0);
  if (!(value > 0) || typeof takerFeeRate !== "number") return null;
  return { taker: value * takerFeeRate, maker: typeof makerFeeRate === "number" ? value * makerFeeRate : null };
}

/** Shortens a calculated amount to four significant digits, so that it is easy to read. */
export const significant = (amount: number): string => plainNumber(Number(amount.toPrecision(4)));
