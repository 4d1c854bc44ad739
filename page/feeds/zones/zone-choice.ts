import type { LiquidityZone } from "./zone";

/** If the user has set no minimum size, only the largest zones are shown, at most this many. */
const ZONE_DEFAULT_RANK = 5;
const ZONE_EMPHASIS_WINDOW_PCT = 1.5;

/**
 * Returns at most `maxZones` zones, the largest first. Leaves out zones that are smaller than `minNotionalUsd`. Without
 * such a minimum, returns only the `ZONE_DEFAULT_RANK` largest zones.
 */
export function selectTopZones<Z extends LiquidityZone>(
  zones: readonly Z[],
  minNotionalUsd: number | null,
  maxZones: number,
): Z[] {
  const bySize = [...zones].sort((first, second) => second.notionalUsd - first.notionalUsd);
  const isGiven = minNotionalUsd !== null && minNotionalUsd > 0;
  const least = isGiven
    ? minNotionalUsd
    : bySize.length > ZONE_DEFAULT_RANK
      ? (bySize[ZONE_DEFAULT_RANK - 1]?.notionalUsd ?? 0)
      : 0;
  return bySize.filter(({ notionalUsd }) => notionalUsd >= least).slice(0, Math.max(1, Math.floor(maxZones)));
}

/**
 * Returns the zones to highlight: all liquidation zones, and on each side the largest walls near the price. Null means
 * that all zones should look the same.
 */
export function strongestZones<Z extends LiquidityZone>(
  zones: readonly Z[],
  mid: number | null,
  perSide: number,
): ReadonlySet<Z> | null {
  if (!(perSide > 0) || mid === null || !(mid > 0)) return null;
  const reach = (mid * ZONE_EMPHASIS_WINDOW_PCT) / 100;
  const near = zones.filter(({ priceLow, priceHigh }) => priceHigh >= mid - reach && priceLow <= mid + reach);
  const largestOf = (side: "bid" | "ask") =>
    near
      .filter((zone) => zone.side === side)
      .sort((first, second) => second.notionalUsd - first.notionalUsd)
      .slice(0, perSide);
  return new Set([...zones.filter(({ kind }) => kind !== "book"), ...largestOf("bid"), ...largestOf("ask")]);
}
