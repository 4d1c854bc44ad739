import type { LiquidityZone } from "./zone";

/** Without a least size only the largest are chosen, and all where there are few. */
const ZONE_DEFAULT_RANK = 5;
const ZONE_EMPHASIS_WINDOW_PCT = 1.5;

/** The largest zones first. `minNotionalUsd` null chooses the least size by the zones themselves. */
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
 * Which zones to show strongly: past liquidations always, of the walls only the largest of each side near the price.
 * Null when none is to stand out.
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
