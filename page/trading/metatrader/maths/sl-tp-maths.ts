import type { SymbolTerms } from "../../../state/accounts/symbols/symbol-records";
import { positiveOrNull, powerOfTenth } from "../../../state/numbers";
import type { BidAsk } from "../../../state/prices/ticks-normalize";
import { type NumberRules, plainNumber, readTyped } from "../../../ui";
import type { TradeDirection } from "../ticket/ticket-forms";
import type { PriceMoveValue } from "./price-move-value";

/** The unit in which the user types a stop-loss or take-profit. "rr" and "none" are only for a take-profit. */
export type SlTpInputMode = "price" | "none" | DistanceMode;
export type DistanceMode = "pips" | "points" | "percent" | "currency" | "rr";

/**
 * Returns the rules for a number that is typed in the unit `mode`. The rules for a price contain the market price, so
 * that a wrong or missing decimal mark is noticed.
 */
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

/** The data that is needed to calculate the price of a typed stop-loss or take-profit. */
export interface LevelBasis {
  direction: TradeDirection;
  /**
   * The middle of bid and ask. 0 if there is no quote: a stop or target can then only be typed as a price, not as a
   * distance.
   */
  entry: number;
  /** The price at which a market order would be filled now: the ask for a purchase, the bid for a sale. */
  fill: number;
  terms: Units;
  volume: number | null;
  moveValue: PriceMoveValue | null | undefined;
}

/** Returns the distance between the entry and the typed level, as a price difference. Null if it is unknown. */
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

/**
 * Returns true if the typed number can only be a price, such as 2620 for gold at 2632, or 1.09 for EURUSD at 1.10. Other
 * numbers can also be a distance, such as 150 pips for a dollar at 156 yen.
 */
export function isSurelyPrice(text: string, market: number): boolean {
  const price = numberAboveZero(text);
  const isExact = text.replace(/\D/g, "").length >= 4 || /[.,]\d\d/.test(text);
  return price !== null && isExact && Math.abs(price / market - 1) < 0.1;
}

/**
 * Returns the number that the user would have to type in the unit `mode` for a stop or target at this price. Null if a
 * value that is needed for this is unknown.
 */
export function levelIn(mode: DistanceMode, price: number, basis: LevelBasis, slPrice: number | null): string | null {
  const { entry, fill, terms, volume, moveValue } = basis;
  if (!(entry > 0)) return null;
  const distance = Math.abs(entry - price);
  const values: Record<DistanceMode, number | null> = {
    pips: distance / terms.pip,
    points: distance / powerOfTenth(terms.digits),
    percent: (distance / entry) * 100,
    currency: moneyAtLevel(fill, price, volume, moveValue),
    rr: slPrice && distance / Math.abs(entry - slPrice),
  };
  const value = values[mode];
  return value && Number.isFinite(value) ? plainNumber(Number(value.toFixed(mode === "points" ? 0 : 2))) : null;
}

const typedPrice = (text: string, market: number): number | null => numberAboveZero(text, levelRules("price", market));

/**
 * Returns the price at this distance from the middle of bid and ask. If the user typed an amount of money, the distance
 * begins at the price at which the order is filled.
 */
function priceAt({ entry, fill }: LevelBasis, mode: SlTpInputMode, sign: 1 | -1, distance: number | null) {
  if (distance === null || !(entry > 0)) return null;
  return positiveOrNull((mode === "currency" ? fill : entry) + sign * distance);
}

function rewardDistance(value: string, entry: number, slPrice: number | null): number | null {
  const ratio = parseRiskReward(value);
  const risk = slPrice !== null && slPrice > 0 ? Math.abs(entry - slPrice) : 0;
  return ratio !== null && risk > 0 ? ratio * risk : null;
}

/** Returns the reward for a risk of 1. Both "2" and "2:1" give 2. */
export function parseRiskReward(text: string): number | null {
  const [reward = "", risk] = text.split(":").map((part) => part.trim());
  const [won, lost] = [numberAboveZero(reward), risk === undefined ? 1 : numberAboveZero(risk)];
  return won === null || lost === null ? null : won / lost;
}

/**
 * Returns true if the level is on the right side of the market price. A purchase has its stop below the price, and its
 * target above the price. For a sale, it is the other way round.
 */
export function isOnItsSide(level: "sl" | "tp", isBuy: boolean, price: number, market: number): boolean {
  const belongsBelow = isBuy === (level === "sl");
  return belongsBelow ? price < market : price > market;
}

/**
 * Returns true if the price has already reached the stop, or is closer to it than the broker allows. A position opens
 * at one side of the spread and closes at the other, so a stop within the spread would close the position at once. If
 * the lots are calculated from the risk, they would also be huge, because the distance to the stop is tiny.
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

export function levelDistance(
  price: number | null,
  level: number | null,
  { pip, digits }: Units,
): { pips: number; points: number } | null {
  if (!price || !level || price <= 0 || level <= 0) return null;
  const distance = Math.abs(price - level);
  return { pips: distance / pip, points: distance / powerOfTenth(digits) };
}

/** Returns how much an order that opens at `fill` wins or loses at the price `level`. Null if a value is unknown. */
export function moneyAtLevel(
  fill: number,
  level: number | null,
  volume: number | null,
  moveValue: PriceMoveValue | null | undefined,
): number | null {
  return level && volume && moveValue ? Math.abs(fill - level) * volume * moveValue.perLot : null;
}
