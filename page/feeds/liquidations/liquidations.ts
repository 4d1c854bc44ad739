import { isRecord } from "../../../src/page-api/is-record";
import { isPositive } from "../../state/numbers";
import { coinsPerUnit, isCoin, requestCoinOf } from "../base-coin";
import { type FeedUnsubscribe, keepStreaming } from "../lines/keep-streaming";
import { numberOf } from "../numbers";
import { RecentKeys } from "../recent-keys";
import { ensureOkxContractValues, isOkxSwap } from "../streams/okx-contracts";
import { type LiquidationEvent, OkxLiquidationStream } from "./liquidation-stream";

/** What is drawn of a liquidation, live or recorded. */
export interface LiquidationPoint {
  /** ms */
  ts: number;
  price: number;
  side: "long" | "short";
  notionalUsdt: number | null;
}

/** Those of the last hours make zones. */
export const LIQUIDATION_ZONE_WINDOW_MS = 6 * 3_600_000;
const REMEMBERED = 10_000;

/** Every liquidation of the market, live and once. `onLine` hears whenever the line opens or breaks; it comes back by itself. */
export async function subscribeLiquidations(
  onLiquidation: (event: LiquidationEvent) => void,
  signal?: AbortSignal,
  onLine?: (isOpen: boolean) => void,
): Promise<FeedUnsubscribe> {
  await ensureOkxContractValues(signal);
  const told = new RecentKeys(REMEMBERED);
  const stream = new OkxLiquidationStream().onLiquidation((event) => {
    const key = `${event.instId}:${liquidationKey(event)}`;
    // After subscribing the exchange may repeat old ones.
    if (told.has(key)) return;
    told.add(key);
    onLiquidation(event);
  });
  if (onLine) stream.onOpen(() => onLine(true)).onClose(() => onLine(false));
  return keepStreaming(stream, { signal, upkeep: ensureOkxContractValues });
}

/** The swap whose liquidations belong to a terminal symbol. OKX trades no coin by the thousand. */
export function okxSwapInstId(symbol: string): string | null {
  const instId = `${requestCoinOf(symbol)}-USDT-SWAP`;
  return (isOkxSwap(instId) ?? isCoin(symbol)) ? instId : null;
}

export const hasLiquidationFeed = (symbol: string): boolean => okxSwapInstId(symbol) !== null;

/** A live one as a chart of the symbol shows it; null for those of other swaps. */
export function liquidationOn(symbol: string, event: LiquidationEvent): LiquidationPoint | null {
  if (event.instId !== okxSwapInstId(symbol)) return null;
  const { ts, price, side, notionalUsdt } = event;
  return { ts, price: price * coinsPerUnit(symbol), side, notionalUsdt };
}

/** The same for a liquidation that was heard live and one that the server recorded, whose last decimals differ. */
export const liquidationKey = ({ ts, price, side, notionalUsdt }: LiquidationPoint): string =>
  `${ts}:${price}:${side}:${Number(notionalUsdt?.toPrecision(3))}`;

/** What the server recorded of the symbol's swap, oldest first. */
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
