import { lastBarAt } from "../../chart/last-bar-at";
import { aheadOfNames, barTimeOf } from "../../chart/use-bars-ahead";
import { type Column, NONE, type Study } from "../../feeds/maths/study";
import type { IndicatorParams } from "../catalogue/definition";
import type { VwapAnchor } from "../indicator-options";
import { priceOf } from "../maths/prices";
import { periodStarts } from "../maths/times";
import { allTimeExtremes } from "./all-time-extremes";
import { historySums, NO_SUMS, type VwapSums } from "./history-sums";
import { marketOf } from "./market-history";

interface Vwap {
  average: Column;
  /** Weighted by volume as well. */
  deviation: Column;
}

/** The average price that was paid since the anchor that the indicator's parameters choose. */
export function anchoredVwap(study: Study, params: IndicatorParams): Vwap {
  const anchor = params.choice("anker") as VwapAnchor;
  if (anchor === "tag" || anchor === "woche" || anchor === "monat") {
    return vwapSince(study, periodStarts(study, anchor), NO_SUMS);
  }
  const time = study.ask(() => anchorTime(study, anchor, params.values.ankerZeit));
  const before = study.ask(() => (time === null ? null : sumsBeforeBars(study, time)));
  if (time === null || !before) return { average: NONE, deviation: NONE };
  const first = Math.max(0, lastBarAt(study.bars, time));
  return vwapSince(study, (at) => at === first, before);
}

const BARS_WITHOUT_PICK = 100;

/** In seconds, by the bars' clock; null while the time is unknown. */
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

/** The pick is kept in UTC, so that it means the same candle on every account. */
function barTimeOfPick(picked: number, context: Study["context"]): number {
  const { barsAhead = 0, timeframe = "" } = context ?? {};
  return barTimeOf(picked, aheadOfNames(barsAhead, timeframe));
}

function sumsBeforeBars({ bars, context }: Study, time: number): VwapSums | null {
  if (time >= (bars[0]?.time ?? time)) return NO_SUMS;
  const market = marketOf(context);
  return market && historySums(market, time, bars);
}

function vwapSince(study: Study, begins: (at: number) => boolean, start: VwapSums): Vwap {
  const price = priceOf(study, "hlc3");
  const { volume } = study;
  const sum = (first: number, entry: Column) =>
    study.column((at, own) => (begins(at) ? first : own(at - 1)) + (entry(at) || 0));
  const pv = sum(start.pv, (at) => price(at) * volume(at));
  const v = sum(start.v, volume);
  const ppv = sum(start.ppv, (at) => price(at) ** 2 * volume(at));
  const average: Column = (at) => pv(at) / v(at);
  return { average, deviation: (at) => Math.sqrt(Math.max(0, ppv(at) / v(at) - average(at) ** 2)) };
}
