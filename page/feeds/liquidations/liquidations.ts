import { isRecord } from "../../../src/page-api/is-record";
import { isPositive } from "../../state/numbers";
import { coinsPerUnit, isCoin, requestCoinOf } from "../base-coin";
import { type FeedUnsubscribe, keepStreaming } from "../lines/keep-streaming";
import { numberOf } from "../numbers";
import { RecentKeys } from "../recent-keys";
import { ensureOkxContractValues, isOkxSwap } from "../streams/okx-contracts";
import { type LiquidationEvent, OkxLiquidationStream } from "./liquidation-stream";

/** A liquidation as charts draw it, either live or recorded by the server. */
export interface LiquidationPoint {
  /** The time in ms. */
  ts: number;
  price: number;
  side: "long" | "short";
  notionalUsdt: number | null;
}

/** Liquidations that are older than this aren't included in the liquidation zones. */
export const LIQUIDATION_ZONE_WINDOW_MS = 6 * 3_600_000;
const REMEMBERED = 10_000;

/**
 * Calls `onLiquidation` once for each new liquidation. `onLine` is called when the connection opens or breaks. The
 * stream reconnects by itself.
 */
export async function subscribeLiquidations(
  onLiquidation: (event: LiquidationEvent) => void,
  signal?: AbortSignal,
  onLine?: (isOpen: boolean) => void,
): Promise<FeedUnsubscribe> {
  await ensureOkxContractValues(signal);
  const reported = new RecentKeys(REMEMBERED);
  const stream = new OkxLiquidationStream().onLiquidation((event) => {
    const key = `${event.instId}:${liquidationKey(event)}`;
    // Skip a liquidation that was already reported: the exchange may repeat old ones after each subscription.
    if (reported.has(key)) return;
    reported.add(key);
    onLiquidation(event);
  });
  if (onLine) stream.onOpen(() => onLine(true)).onClose(() => onLine(false));
  return keepStreaming(stream, { signal, upkeep: ensureOkxContractValues });
}

/**
 * Returns the swap whose liquidations belong to a symbol, or null. OKX has only swaps of single coins: BONK, not
 * 1000BONK.
 */
export function okxSwapInstId(symbol: string): string | null {
  const instId = `${requestCoinOf(symbol)}-USDT-SWAP`;
  return (isOkxSwap(instId) ?? isCoin(symbol)) ? instId : null;
}

export const hasLiquidationFeed = (symbol: string): boolean => okxSwapInstId(symbol) !== null;

/** Converts a live liquidation for a chart of the symbol. Returns null for the liquidations of other swaps. */
export function liquidationOn(symbol: string, event: LiquidationEvent): LiquidationPoint | null {
  if (event.instId !== okxSwapInstId(symbol)) return null;
  const { ts, price, side, notionalUsdt } = event;
  return { ts, price: price * coinsPerUnit(symbol), side, notionalUsdt };
}

/**
 * Returns the same key for a live liquidation and for the server's record of it. The amount is rounded, because the
 * last decimals of the two differ.
 */
export const liquidationKey = ({ ts, price, side, notionalUsdt }: LiquidationPoint): string =>
  `${ts}:${price}:${side}:${Number(notionalUsdt?.toPrecision(3))}`;

/** Returns the liquidations that the server has recorded for the symbol's swap, the oldest first. */
export function parseLiquidationHistory(answer: unknown, symbol: string): LiquidationPoint[] {
  const instId = okxSwapInstId(symbol);
  const coins = coinsPerUnit(symbol);
  const events = isRecord(answer) && Array.isArray(answer.events) && instId ? answer.events : [];
  const points = events.flatMap((event): LiquidationPoint[] => {
    if (!isRecord(event) || event.instId !== instId) return [];
    const { side } = event;
    const [ts, price, notional] = [numberOf(event.ts), numberOf(event.price), numberOf(event.notionalUsdt)];
    if (!isPositive(ts) || !isPositive(price) || (side !== "long" && side !== "short")) return [];
    return [{ ts, price: price * coins, side, notionalUsdt: isPositive(notional) ? notional : null }];
  });
  return points.sort((first, second) => first.ts - second.ts);
}
