import { isRecord } from "../../../src/page-api/is-record";
import { barTimeOf } from "../../chart/bar-time";
import { lastBarAt } from "../../chart/last-bar-at";
import type { BarsAhead } from "../../state/accounts/account-clock";
import { isPositive } from "../../state/numbers";
import { timeframeSeconds } from "../../state/prices/timeframes";

/** The liquidations of one side at about the same time and price. */
export interface LiqBubble {
  /** The time in UTC seconds. */
  t: number;
  p: number;
  usd: number;
  seite: "long" | "short";
}

/** All liquidations of one side within one candle. */
export interface LiqBubbleAggregate {
  /** The opening time of the candle in seconds, in the time zone of the chart's bars. */
  time: number;
  seite: LiqBubble["seite"];
  usd: number;
  /** The mean price, weighted by the amounts. */
  price: number;
}

const STEPS = ["M1", "M5", "M15", "M30", "H1", "H4"];
/** About as many candles as a chart shows at once. */
const CANDLES = 400;

/**
 * The server adds up the liquidations of each period. Returns the length of such a period in seconds: the length of a
 * candle, but at most a day.
 */
const stepOf = (timeframe: string) => timeframeSeconds(STEPS.includes(timeframe) ? timeframe : "D1");

/** Returns how many hours of liquidations to request. */
export const liqBubblesHours = (timeframe: string): number =>
  Math.min(168, Math.max(6, Math.round((stepOf(timeframe) * CANDLES) / 3600)));

export const liqBubblesPath = (coin: string, timeframe: string): string =>
  `/api/public/daten/liquidationen-blasen?symbol=${encodeURIComponent(coin)}&schritt=${stepOf(timeframe)}&stunden=${liqBubblesHours(timeframe)}`;

/**
 * Throws if the answer has no list of liquidations, or if the list has entries but none is readable. An empty list is
 * valid and means "no liquidations".
 */
export function readLiqBubbles(answer: unknown): readonly LiqBubble[] {
  const daten = isRecord(answer) && answer.ok === true ? answer.daten : null;
  const blasen = isRecord(daten) ? daten.blasen : null;
  if (!Array.isArray(blasen)) throw new Error("no bubbles in the answer");
  const usable = blasen.filter(isBubble);
  if (usable.length === 0 && blasen.length > 0) throw new Error("no bubble can be read");
  return usable;
}

const isBubble = (value: unknown): value is LiqBubble =>
  isRecord(value) &&
  [value.t, value.p, value.usd].every(isPositive) &&
  (value.seite === "long" || value.seite === "short");

interface BubblesWanted {
  /** How far the bars' times are ahead of UTC: in seconds, or the name of a clock with summer time. */
  barsAhead?: BarsAhead;
  /** The start of the requested time, in UTC seconds. Candles that began earlier lack some of their liquidations. */
  since?: number;
}

/** Adds up the liquidations of each candle. Leaves out candles that began before `since`. */
export function aggregateLiqBubbles(
  bubbles: readonly LiqBubble[],
  bars: readonly { time: number }[],
  { barsAhead = 0, since = 0 }: BubblesWanted = {},
): LiqBubbleAggregate[] {
  const first = barTimeOf(since, barsAhead);
  const sums = new Map<string, LiqBubbleAggregate>();
  for (const { t, p, usd, seite } of bubbles) {
    const time = bars[lastBarAt(bars, barTimeOf(t, barsAhead))]?.time;
    if (time === undefined || time < first) continue;
    const key = `${seite}${time}`;
    const sum = sums.get(key);
    if (!sum) sums.set(key, { time, seite, usd, price: p });
    else {
      sum.price = (sum.price * sum.usd + p * usd) / (sum.usd + usd);
      sum.usd += usd;
    }
  }
  return [...sums.values()].sort((a, b) => a.time - b.time || a.seite.localeCompare(b.seite));
}
