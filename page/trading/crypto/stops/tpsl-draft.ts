import type { CryptoPosition, CryptoSymbolRule } from "../../../state/server/crypto-types";
import { plainNumber } from "../../../ui/decimal";
import { floorToPrecisionAndStep, formatDecimal, withoutDust } from "../decimal-text";
import { profitLoss } from "../order-rules";
import type { TpslUnclearRecord } from "./tpsl-unclear";

export type TpslRule = Pick<CryptoSymbolRule, "pricePrecision" | "quantityPrecision" | "sizeStep">;

export interface TpslDraft {
  /** Null for a text that is no whole number from 1 to 100. */
  percent: number | null;
  /** As they are sent; null while there is nothing to send. */
  sizeText: string | null;
  triggerText: string | null;
  /** What is really closed, in percent: steps may leave less than was asked for. */
  share: number | null;
  /** Won or lost at the trigger, in USDT. */
  result: number | null;
  /** What stays open. */
  rest: number | null;
  isOverbooked: boolean;
}

/** What a stop or target for a share of the position comes to. One whose sending stayed unclear is sent as it was. */
export function tpslDraft(
  percentText: string,
  triggerPrice: number,
  { size: held, openPriceAvg, holdSide }: Pick<CryptoPosition, "size" | "openPriceAvg" | "holdSide">,
  rule: TpslRule | null,
  unclear: TpslUnclearRecord | null,
): TpslDraft {
  const percent = /^\d{1,3}$/.test(percentText) ? Number(percentText) : 0;
  const isPercent = percent >= 1 && percent <= 100;
  const wanted = isPercent ? withoutDust((held * percent) / 100) : 0;
  const size = unclear
    ? Number(unclear.sizeStr)
    : rule && floorToPrecisionAndStep(wanted, rule.quantityPrecision, rule.sizeStep);
  const trigger = unclear?.triggerPrice ?? triggerPrice;
  const isSize = size !== null && size > 0;
  return {
    percent: isPercent ? percent : null,
    sizeText: isSize ? (unclear?.sizeStr ?? plainNumber(size)) : null,
    triggerText: unclear?.triggerPriceStr ?? (rule && formatDecimal(trigger, rule.pricePrecision)),
    share: isSize ? Math.floor(withoutDust((size / held) * 1000)) / 10 : null,
    result: isSize ? profitLoss(trigger, openPriceAvg, size, holdSide) : null,
    rest: isSize ? Math.max(0, withoutDust(held - size)) : null,
    isOverbooked: !unclear && isSize && size > held * 1.0000001,
  };
}
