import type { MtPosition } from "../../state/accounts/mt-position";
import { floorToVolumeStep, roundLots } from "../../state/accounts/symbols/symbol-maths";
import { type SymbolTerms, toPriceStep } from "../../state/accounts/symbols/symbol-records";
import { isNearer, positiveOrNull } from "../../state/numbers";
import { formatLots } from "../../ui/format";

/** An error message: the key of its text, and the values that are inserted into the text. */
export interface Fault {
  fault: string;
  values?: Record<string, number | string>;
}

type Stop = { sl: number } | Fault;

/** Returns the price direction in which the position gains: 1 for up, -1 for down. Null if the type is unknown. */
export const signOf = ({ type }: Pick<MtPosition, "type">): 1 | -1 | null =>
  type === "buy" ? 1 : type === "sell" ? -1 : null;

/** Returns a stop at the entry price, or an error if the current price is too near or the position makes a loss. */
export function breakEvenStop(sign: 1 | -1, openPrice: number, current: number, terms: SymbolTerms): Stop {
  const sl = toPriceStep(openPrice, terms);
  if ((current - sl) * sign <= 0) return { fault: "positions.beInLoss" };
  if (isNearer(current, sl, terms.stopDistance)) return { fault: "positions.beTooClose" };
  return { sl };
}

/**
 * Returns a stop halfway between the entry price and the current price. If the broker doesn't allow a stop that close
 * to the current price, returns the closest stop that the broker allows.
 */
export function profitStop(sign: 1 | -1, openPrice: number, current: number, terms: SymbolTerms): Stop {
  const half = toPriceStep(openPrice + 0.5 * (current - openPrice), terms);
  const nearest = () => toPriceStep(current - sign * terms.stopDistance, terms, sign === 1 ? Math.floor : Math.ceil);
  const sl = isNearer(current, half, terms.stopDistance) ? nearest() : half;
  // Coarse price steps or a large minimum distance may leave no allowed stop between entry price and current price.
  return (sl - openPrice) * sign > 0 && (current - sl) * sign > 0 ? { sl } : { fault: "positions.slProfitTooClose" };
}

export function partialLot(
  typed: number,
  volume: number | null,
  { volumeStep, volumeMin }: Pick<SymbolTerms, "volumeStep" | "volumeMin">,
): { lot: number } | Fault {
  const lot = roundToVolumeStep(typed, volumeStep);
  if (!(lot > 0)) return { fault: "positions.partialInvalid" };
  if (volume !== null && lot >= volume) return { fault: "positions.partialTooLarge" };
  // Rounding can raise the typed lots to the minimum, which would close more than the user wants.
  if (volumeMin > 0 && Math.min(typed, lot) < volumeMin)
    return { fault: "positions.partialBelowMin", values: { min: volumeMin } };
  return { lot };
}

export const roundToVolumeStep = (lot: number, step: number): number =>
  step > 0 ? Number((Math.round(lot / step) * step).toFixed(8)) : lot;

/** Returns half of the volume, as the initial value of the lot field. Rounds down to the broker's steps if possible. */
export function halfOf(volume: number | null, step = 0): string {
  const known = positiveOrNull(volume);
  const half = known === null ? 0.01 : roundLots(known / 2, step);
  const whole = floorToVolumeStep(half, step);
  return formatLots(whole > 0 && whole < (known ?? 0) ? whole : half);
}
