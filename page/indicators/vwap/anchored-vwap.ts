import { aheadOfNames, barTimeOf } from "../../chart/bar-time";
import { lastBarAt } from "../../chart/last-bar-at";
import { type Column, NONE, type Study } from "../../feeds/maths/study";
import type { IndicatorParams } from "../definition";
import { marketOf } from "../history/market-history";
import type { VwapAnchor } from "../indicator-options";
import { priceOf } from "../maths/prices";
import { periodsOf } from "../maths/times";
import { allTimeExtremes } from "./all-time-extremes";
import { historySums, NO_SUMS, type VwapSums } from "./history-sums";

interface Vwap {
  average: Column;
  /** The standard deviation of the price, weighted by volume. */
  deviation: Column;
}

/** Returns the volume-weighted average price since the anchor that the user has chosen. */
export function anchoredVwap(study: Study, params: IndicatorParams): Vwap {
  const anchor = params.choice("anker") as VwapAnchor;
  if (anchor === "tag" || anchor === "woche" || anchor === "monat") {
    const { begins, cutFrom, begin } = periodsOf(study, anchor);
    // The period (day, week or month) of the chart's first bar may have begun before that bar. If this is the newest
    // period, load the sums (price and volume) of its missing part. If it is an older period, leave out its VWAP, which
    // would be wrong without the missing part.
    const before = study.ask(() =>
      cutFrom === null ? NO_SUMS : cutFrom < begin() ? null : sumsBeforeBars(study, cutFrom),
    );
    return vwapOf(study, (at) => (at === 0 ? (before ?? UNKNOWN_SUMS) : begins(at) ? NO_SUMS : null));
  }
  const time = study.ask(() => anchorTime(study, anchor, params.values.ankerZeit));
  const before = study.ask(() => (time === null ? null : sumsBeforeBars(study, time)));
  if (time === null || !before) return { average: NONE, deviation: NONE };
  const first = Math.max(0, lastBarAt(study.bars, time));
  return vwapOf(study, (at) => (at === first ? before : null));
}

const BARS_WITHOUT_PICK = 100;

/** Returns when the VWAP starts, in seconds and in the time zone of the bars' times. Null while this is unknown. */
function anchorTime({ bars, context }: Study, anchor: "ath" | "atl" | "manuell" | "gesamt", picked: unknown) {
  if (anchor === "gesamt") return bars[0]?.time ?? null;
  if (anchor === "manuell") {
    if (typeof picked === "number") return barTimeOfPick(picked, context);
    return bars[Math.max(0, bars.length - BARS_WITHOUT_PICK)]?.time ?? null;
  }
  const market = marketOf(context);
  const extremes = market && allTimeExtremes(market);
  return extremes && (anchor === "ath" ? extremes.high : extremes.low);
}

/** Converts the picked time to the bars' time zone. It is stored in UTC, so it fits the charts of all accounts. */
function barTimeOfPick(picked: number, context: Study["context"]): number {
  const { barsAhead = 0, timeframe = "" } = context ?? {};
  return barTimeOf(picked, aheadOfNames(barsAhead, timeframe));
}

/**
 * Returns the VWAP's sums from `time` to the chart's first bar, or null while they are unknown. For the bars of a
 * MetaTrader account, the sums can't be loaded, so the chart is asked to load older bars instead.
 */
function sumsBeforeBars(study: Study, time: number): VwapSums | null {
  const { bars, context } = study;
  if (time >= (bars[0]?.time ?? time)) return NO_SUMS;
  const market = marketOf(context);
  if (!market) study.reachBackTo(time);
  return market && historySums(market, time, bars);
}

/** With these sums, the VWAP has no values until it starts again. */
const UNKNOWN_SUMS: VwapSums = { pv: Number.NaN, v: Number.NaN, ppv: Number.NaN };

/**
 * Calculates a VWAP. For each bar at which the VWAP starts again, `startAt` returns the initial sums. For all other
 * bars, it returns null.
 */
function vwapOf(study: Study, startAt: (at: number) => VwapSums | null): Vwap {
  const price = priceOf(study, "hlc3");
  const { volume } = study;
  const sum = (key: keyof VwapSums, entry: Column) =>
    study.column((at, own) => (startAt(at)?.[key] ?? own(at - 1)) + (entry(at) || 0));
  const pv = sum("pv", (at) => price(at) * volume(at));
  const v = sum("v", volume);
  const ppv = sum("ppv", (at) => price(at) ** 2 * volume(at));
  const average: Column = (at) => pv(at) / v(at);
  return { average, deviation: (at) => Math.sqrt(Math.max(0, ppv(at) / v(at) - average(at) ** 2)) };
}
