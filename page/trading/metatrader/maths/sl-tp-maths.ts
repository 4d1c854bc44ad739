import type { SymbolTerms } from "../../../state/accounts/symbols/symbol-records";
import { positiveOrNull, powerOfTenth } from "../../../state/numbers";
import type { BidAsk } from "../../../state/prices/ticks-normalize";
import { type NumberRules, readTyped } from "../../../ui";
import type { TradeDirection } from "../ticket/ticket-forms";
import type { PriceMoveValue } from "./price-move-value";

/** The unit of a stop-loss or take-profit input; "rr" and "none" are for the take-profit alone. */
export type SlTpInputMode = "price" | "pips" | "points" | "percent" | "currency" | "rr" | "none";

/** What may be typed in a unit; a price is compared with the market's. */
export const levelRules = (mode: SlTpInputMode, market: number): NumberRules => ({
  min: 0,
  ...LEVEL_RULES[mode],
  ...(mode === "price" && { near: market }),
});

const LEVEL_RULES: Partial<Record<SlTpInputMode, NumberRules>> = {
  pips: { decimals: 2 },
  points: { decimals: 0 },
  currency: { decimals: 2 },
};

function numberAboveZero(text: string, rules?: NumberRules): number | null {
  const typed = readTyped(text, rules);
  return typed.is === "number" ? positiveOrNull(typed.value) : null;
}

type Units = Pick<SymbolTerms, "digits" | "pip">;

/** What a typed level is worked out from. */
export interface LevelBasis {
  direction: TradeDirection;
  /** The middle of the quote; 0 without one, and then only prices can be read. */
  entry: number;
  /** The price at which the order would open. */
  fill: number;
  terms: Units;
  volume: number | null;
  moveValue: PriceMoveValue | null | undefined;
}

/** How far from the entry the typed value lies, in price; null when the value can't say it. */
export function slTpDistance(mode: SlTpInputMode, value: string, basis: LevelBasis): number | null {
  const { entry, terms, volume, moveValue } = basis;
  const typed = numberAboveZero(value, levelRules(mode, entry));
  if (typed === null) return null;
  switch (mode) {
    case "pips":
      return typed * terms.pip;
    case "points":
      return typed * powerOfTenth(terms.digits);
    case "percent":
      return (entry * typed) / 100;
    case "currency":
      return moveValue && volume && volume > 0 ? typed / (moveValue.perLot * volume) : null;
    default:
      return null;
  }
}

export function slPriceFromMode(mode: SlTpInputMode, value: string, basis: LevelBasis): number | null {
  if (mode === "price") return typedPrice(value, basis.entry);
  return priceAt(basis, mode, basis.direction === "long" ? -1 : 1, slTpDistance(mode, value, basis));
}

export function resolveTpPrice(
  mode: SlTpInputMode,
  value: string,
  basis: LevelBasis,
  slPrice: number | null,
): number | null {
  if (mode === "none") return null;
  if (mode === "price") return typedPrice(value, basis.entry);
  const distance = mode === "rr" ? rewardDistance(value, basis.entry, slPrice) : slTpDistance(mode, value, basis);
  return priceAt(basis, mode, basis.direction === "long" ? 1 : -1, distance);
}

const typedPrice = (text: string, market: number): number | null => numberAboveZero(text, levelRules("price", market));

/** Money is won and lost from the price at which the order opens; all else is counted from the price on the screen. */
function priceAt({ entry, fill }: LevelBasis, mode: SlTpInputMode, sign: 1 | -1, distance: number | null) {
  if (distance === null || !(entry > 0)) return null;
  return positiveOrNull((mode === "currency" ? fill : entry) + sign * distance);
}

function rewardDistance(value: string, entry: number, slPrice: number | null): number | null {
  const ratio = parseRiskReward(value);
  const risk = slPrice !== null && slPrice > 0 ? Math.abs(entry - slPrice) : 0;
  return ratio !== null && risk > 0 ? ratio * risk : null;
}

/** "2" and "2:1" both give 2. */
export function parseRiskReward(text: string): number | null {
  const [reward = "", risk] = text.split(":").map((part) => part.trim());
  const [won, lost] = [numberAboveZero(reward), risk === undefined ? 1 : numberAboveZero(risk)];
  return won === null || lost === null ? null : won / lost;
}

/** A buy loses below the market and wins above it, a sale the other way round. */
export function isOnItsSide(level: "sl" | "tp", isBuy: boolean, price: number, market: number): boolean {
  const belongsBelow = isBuy === (level === "sl");
  return belongsBelow ? price < market : price > market;
}

/**
 * A stop ends a position at the other side of the spread than it began. One within the spread would end it at once, and by
 * risk, so short a distance sizes a huge lot.
 */
export function isReached(
  direction: TradeDirection,
  sl: number,
  { bid, ask }: BidAsk,
  { stopDistance }: Pick<SymbolTerms, "stopDistance">,
): boolean {
  const room = direction === "long" ? bid - sl : sl - ask;
  return room <= 0 || room < stopDistance;
}

/** What lies between a price and a level. */
export function levelDistance(
  price: number | null,
  level: number | null,
  { pip, digits }: Units,
): { pips: number; points: number } | null {
  if (!price || !level || price <= 0 || level <= 0) return null;
  const distance = Math.abs(price - level);
  return { pips: distance / pip, points: distance / powerOfTenth(digits) };
}

/** What an order opened at `fill` wins or loses at the level; null while a part of that is unknown. */
export function moneyAtLevel(
  fill: number,
  level: number | null,
  volume: number | null,
  moveValue: PriceMoveValue | null | undefined,
): number | null {
  return level && volume && moveValue ? Math.abs(fill - level) * volume * moveValue.perLot : null;
}
