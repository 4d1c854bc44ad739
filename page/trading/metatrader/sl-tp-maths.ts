import { positiveOrNull } from "../../state/numbers";
import { pipSize, pipValuePerLot } from "./symbol-maths";
import type { TradeDirection } from "./trade-lines-store";

/** The unit of a stop-loss or take-profit input; "rr" and "none" are for the take-profit alone. */
export type SlTpInputMode = "price" | "pips" | "points" | "percent" | "currency" | "rr" | "none";

const numberAboveZero = (text: string): number | null => positiveOrNull(Number(text));

/** How far from the entry the typed value lies, in price; null when the value can't say it. */
export function slTpDistance(
  mode: SlTpInputMode,
  value: string,
  entry: number,
  symbol: string,
  volume: number | null,
  point: number,
): number | null {
  const typed = numberAboveZero(value);
  if (typed === null) return null;
  switch (mode) {
    case "pips":
      return typed * pipSize(symbol);
    case "points":
      return typed * point;
    case "percent":
      return (entry * typed) / 100;
    case "currency": {
      const pipMoney = pipValuePerLot(symbol) * (volume ?? 0);
      return pipMoney > 0 ? (typed / pipMoney) * pipSize(symbol) : null;
    }
    default:
      return null;
  }
}

export function slPriceFromMode(
  mode: SlTpInputMode,
  value: string,
  direction: TradeDirection,
  entry: number,
  symbol: string,
  volume: number | null,
  point: number,
): number | null {
  if (mode === "price") return numberAboveZero(value);
  const distance = entry > 0 ? slTpDistance(mode, value, entry, symbol, volume, point) : null;
  return distance === null ? null : positiveOrNull(direction === "long" ? entry - distance : entry + distance);
}

export function resolveTpPrice(
  mode: SlTpInputMode,
  value: string,
  direction: TradeDirection,
  entry: number,
  symbol: string,
  volume: number | null,
  slPrice: number | null,
  point: number,
): number | null {
  if (mode === "none") return null;
  if (mode === "price") return numberAboveZero(value);
  if (!(entry > 0)) return null;
  const distance =
    mode === "rr" ? rewardDistance(value, entry, slPrice) : slTpDistance(mode, value, entry, symbol, volume, point);
  return distance === null ? null : positiveOrNull(direction === "long" ? entry + distance : entry - distance);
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

export interface LevelDistance {
  pips: number;
  points: number;
  /** Money between price and level; null without a volume. */
  amount: number | null;
}

export function levelDistance(
  price: number | null,
  level: number | null,
  symbol: string,
  point: number,
  volume: number | null,
): LevelDistance | null {
  if (!price || !level || price <= 0 || level <= 0) return null;
  const distance = Math.abs(price - level);
  const pip = pipSize(symbol);
  const pips = pip > 0 ? distance / pip : 0;
  const amount = volume !== null && volume > 0 ? pips * pipValuePerLot(symbol) * volume : null;
  return { pips, points: point > 0 ? distance / point : 0, amount };
}
