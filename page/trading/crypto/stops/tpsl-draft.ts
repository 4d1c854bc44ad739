import type { CryptoPosition, CryptoSymbolRule } from "../../../state/server/crypto-types";
import { plainNumber } from "../../../ui/decimal";
import { floorToPrecisionAndStep, formatDecimal, withoutDust } from "../decimal-text";
import { profitLoss } from "../order-rules";
import type { TpslUnclearRecord } from "./tpsl-unclear";

export type TpslRule = Pick<CryptoSymbolRule, "pricePrecision" | "quantityPrecision" | "sizeStep">;

export interface TpslDraft {
  /** The share of the position to close, in percent. Null if the typed text isn't a whole number from 1 to 100. */
  percent: number | null;
  /** The size and the trigger price in the form in which they are sent. Null if there is no valid value. */
  sizeText: string | null;
  triggerText: string | null;
  /** The share of the position that is really closed, in percent. After rounding, this can be less than `percent`. */
  share: number | null;
  /** The profit or loss at the trigger price, in USDT. */
  result: number | null;
  /** The size of the position that stays open after the stop or target was triggered. */
  rest: number | null;
  /** True if the position has other stops (or targets), which already close more than the rest. */
  isOverbooked: boolean;
}

/** The percentages that a user can choose. Those with their own buttons come first, because most users choose them. */
const PERCENTS = [25, 50, 75, ...Array(100).keys()];

/**
 * Calculates a stop or target for a share of the position. If the last attempt is `unclear`, its values are returned,
 * because it may only be sent again unchanged. `others` are the sizes of the position's other stops (or targets).
 */
export function tpslDraft(
  percentText: string,
  triggerPrice: number,
  { size: held, openPriceAvg, holdSide }: Pick<CryptoPosition, "size" | "openPriceAvg" | "holdSide">,
  rule: TpslRule | null,
  unclear: TpslUnclearRecord | null,
  others: readonly number[] = [],
): TpslDraft {
  const percent = /^\d{1,3}$/.test(percentText) ? Number(percentText) : 0;
  const isPercent = percent >= 1 && percent <= 100;
  const cut = (coins: number) =>
    rule && floorToPrecisionAndStep(withoutDust(coins), rule.quantityPrecision, rule.sizeStep);
  const planned = others.reduce((sum, other) => sum + other, 0);
  const percentOf = (part: number) => PERCENTS.find((each) => cut((held * each) / 100) === part) ?? Number.NaN;
  // All parts are rounded down. So the one that completes 100 % closes the rest, or a few coins would stay open.
  const isLast = others.reduce((sum, other) => sum + percentOf(other), percent) === 100;
  const wanted = isLast ? held - planned : (held * percent) / 100;
  const size = unclear ? Number(unclear.sizeStr) : isPercent ? cut(wanted) : null;
  const trigger = unclear?.triggerPrice ?? triggerPrice;
  const isSize = size !== null && size > 0;
  return {
    percent: isPercent ? percent : null,
    sizeText: isSize ? (unclear?.sizeStr ?? plainNumber(size)) : null,
    triggerText: unclear?.triggerPriceStr ?? (rule && formatDecimal(trigger, rule.pricePrecision)),
    share: isSize ? Math.floor(withoutDust((size / held) * 1000)) / 10 : null,
    result: isSize ? profitLoss(trigger, openPriceAvg, size, holdSide) : null,
    rest: isSize ? Math.max(0, withoutDust(held - size)) : null,
    isOverbooked: !unclear && isSize && trigger > 0 && planned > 0 && size + planned > held * 1.0000001,
  };
}
