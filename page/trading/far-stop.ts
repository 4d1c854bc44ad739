import { isPositive } from "../state/numbers";

const FARTHEST_STOP = 4;

/**
 * Returns true if a stop is below a quarter of the market price, or above four times that price. This is a typing error:
 * a digit is missing, or 30 pips stand in the field for a price. The position would be without a real stop.
 */
export const isFarStop = (stop: number, market: number | undefined): boolean =>
  isPositive(stop) && isPositive(market) && Math.max(stop / market, market / stop) > FARTHEST_STOP;
