import { roundTo } from "./symbols";

interface NetPosition {
  type: "buy" | "sell";
  volume: number;
  openPrice: number;
  sl: number | null;
  tp: number | null;
}

/**
 * Returns the position that a netting account has after an order. Undefined if the order has closed it. `order` is the
 * position that the order would have opened on its own.
 */
export function netted<Position extends NetPosition>(held: Position, order: Position): Position | undefined {
  if (order.type === held.type) {
    const volume = roundTo(held.volume + order.volume, 8);
    const openPrice = (held.openPrice * held.volume + order.openPrice * order.volume) / volume;
    return { ...held, volume, openPrice, sl: order.sl ?? held.sl, tp: order.tp ?? held.tp };
  }
  const left = roundTo(held.volume - order.volume, 8);
  if (left === 0) return undefined;
  return left > 0 ? { ...held, volume: left } : { ...order, volume: -left };
}
