import { formatPriceRange } from "../../../feeds/zones/price-range-text";
import type { LiquidityZone } from "../../../feeds/zones/zone";
import { selectTopZones } from "../../../feeds/zones/zone-choice";
import { ZONES_DEFAULTS } from "../../../indicators/overlays/zones-store";
import { formatUsdShort } from "../../../ui";
import type { ZoneLabel } from "../draw/side-profile";
import type { PriceRange } from "../view/price-range";

const MOST_LABELS = 3;

/** Returns the labels of the zones with the largest orders, among the visible prices. */
export function topZoneLabels(
  zones: readonly LiquidityZone[],
  { low, high }: PriceRange,
  sideWords: Readonly<Record<"bid" | "ask", string>>,
): ZoneLabel[] {
  const { minNotionalUsd, maxZones } = ZONES_DEFAULTS;
  return selectTopZones(zones, minNotionalUsd, maxZones)
    .filter(({ priceLow, priceHigh }) => priceHigh > low && priceLow < high)
    .slice(0, MOST_LABELS)
    .flatMap(({ side, price, notionalUsd, priceLow, priceHigh }) => {
      if (side !== "bid" && side !== "ask") return [];
      const words = [formatUsdShort(notionalUsd), sideWords[side], formatPriceRange(priceLow, priceHigh)];
      return [{ preis: price, seite: side, words: words.filter(Boolean) }];
    });
}

export const bookZoneAt = (zones: readonly LiquidityZone[], price: number): LiquidityZone | undefined =>
  zones.find(({ kind, priceLow, priceHigh }) => kind === "book" && priceLow <= price && price < priceHigh);
