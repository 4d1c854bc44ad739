import { formatPriceRange, formatRangePrice } from "../../feeds/zones/price-range-text";
import type { ZoneSide } from "../../feeds/zones/zone";
import type { Lookup } from "../../texts";
import { formatUsdShort } from "../../ui";
import type { ShownZone } from "./current-zones";

const SIDE_WORDS: Readonly<Record<ZoneSide, string>> = {
  bid: "zones.sideBid",
  ask: "zones.sideAsk",
  liq_long: "zones.sideLiqLong",
  liq_short: "zones.sideLiqShort",
};

/** Returns the texts for a zone's label, from the longest to the shortest. The first text that fits is shown. */
export function zoneLabels(zone: ShownZone, hasExactLine: boolean, t: Lookup): string[] {
  const amount = formatUsdShort(zone.notionalUsd);
  const name = `${amount} · ${t(SIDE_WORDS[zone.side])}`;
  const range = formatPriceRange(zone.priceLow, zone.priceHigh);
  const price = hasExactLine ? `${formatRangePrice(peakStart(zone))} (${range})` : range;
  const trend = trendText(zone.trend);
  const priced = name + (range && ` · ${price}`) + trend;
  return [priced + standText(zone.standMinutes, t), priced, name + trend, name, amount];
}

/** Returns the lower edge of the price step that contains the most money of the zone. */
const peakStart = ({ peakPrice, priceHigh, priceLow, buckets }: ShownZone) =>
  peakPrice - (priceHigh - priceLow) / buckets / 2;

const LEAST_TREND = 0.05;
const MOST_PCT = 999;

export function trendText(trend: number | null): string {
  if (trend === null || Math.abs(trend) < LEAST_TREND) return "";
  return ` ${trend > 0 ? "▲" : "▼"}${Math.min(MOST_PCT, Math.round(Math.abs(trend) * 100))} %`;
}

const MANY_MINUTES = 30;

export function standText(minutes: number | null, t: Lookup): string {
  if (minutes === null) return "";
  if (minutes <= 1) return ` · ${t("zones.standNeu")}`;
  return ` · ${minutes >= MANY_MINUTES ? `${MANY_MINUTES}+` : minutes} ${t("zones.standMin")}`;
}
