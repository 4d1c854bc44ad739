import { isRecord } from "../../../src/page-api/is-record";
import { barTimeOf } from "../../chart/bar-time";
import { lastBarAt } from "../../chart/last-bar-at";
import type { BarsAhead } from "../../state/accounts/account-clock";
import { isPositive } from "../../state/numbers";
import { timeframeSeconds } from "../../state/prices/timeframes";

/** What was liquidated at one time and about one price. */
export interface LiqBubble {
  /** Seconds. */
  t: number;
  p: number;
  usd: number;
  seite: "long" | "short";
}

/** All of one side within one candle. */
export interface LiqBubbleAggregate {
  /** Of the candle. */
  time: number;
  seite: LiqBubble["seite"];
  usd: number;
  /** The mean, weighted by the amounts. */
  price: number;
}

const STEPS = ["M1", "M5", "M15", "M30", "H1", "H4"];
/** About as many as a chart shows at once. */
const CANDLES = 400;

/** Asks for steps as long as the chart's candles, up to a day. */
export function liqBubblesPath(coin: string, timeframe: string): string {
  const step = timeframeSeconds(STEPS.includes(timeframe) ? timeframe : "D1");
  const hours = Math.min(168, Math.max(6, Math.round((step * CANDLES) / 3600)));
  return `/api/public/daten/liquidationen-blasen?symbol=${encodeURIComponent(coin)}&schritt=${step}&stunden=${hours}`;
}

/** Throws at an answer that tells nothing: "none" is said only when the server said so. */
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

/** Bubbles older than the first candle are left out. `barsAhead` is by how much the bars' times run ahead of UTC. */
export function aggregateLiqBubbles(
  bubbles: readonly LiqBubble[],
  bars: readonly { time: number }[],
  minUsd = 0,
  barsAhead: BarsAhead = 0,
): LiqBubbleAggregate[] {
  const sums = new Map<string, LiqBubbleAggregate>();
  for (const { t, p, usd, seite } of bubbles) {
    const time = bars[lastBarAt(bars, barTimeOf(t, barsAhead))]?.time;
    if (time === undefined) continue;
    const key = `${seite}${time}`;
    const sum = sums.get(key);
    if (!sum) sums.set(key, { time, seite, usd, price: p });
    else {
      sum.price = (sum.price * sum.usd + p * usd) / (sum.usd + usd);
      sum.usd += usd;
    }
  }
  return [...sums.values()]
    .filter(({ usd }) => usd >= minUsd)
    .sort((a, b) => a.time - b.time || a.seite.localeCompare(b.seite));
}
