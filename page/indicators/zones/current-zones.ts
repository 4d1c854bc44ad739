import { isFreshBook } from "../../feeds/books/aggregate-book";
import { type BookMaps, bookBucketSize } from "../../feeds/books/book-buckets";
import type { AggregateBook } from "../../feeds/books/follow-aggregate-book";
import type { LiquidationPoint } from "../../feeds/liquidations/liquidations";
import { detectBookZones, detectLiquidationZones } from "../../feeds/zones/liquidity-zones";
import type { LiquidityZone } from "../../feeds/zones/zone";
import { zoneAgeMinutes } from "../../feeds/zones/zone-age";
import { selectTopZones, strongestZones } from "../../feeds/zones/zone-choice";
import type { LiquidityZoneTracker, WallEvent } from "../../feeds/zones/zone-tracker";
import { medianLevelPrice } from "../../feeds/zones/zones-snapshot";
import type { BookFrame } from "../../state/server/market-history-routes";
import type { ZonesSettings } from "../overlays/zones-store";

/**
 * The data from which a market's liquidity zones are calculated. A field is null or empty if its data aren't wanted or
 * haven't arrived yet.
 */
export interface ZoneSources {
  spot: (BookMaps & { ts: number; mid: number | null }) | null;
  futures: AggregateBook | null;
  /** The recorded order books of the last half hour, one for each minute. */
  minutes: readonly Pick<BookFrame, "ts" | "b" | "a">[];
  /** The liquidations by `liquidationKey`. */
  liquidations: Map<string, LiquidationPoint>;
}

export interface ShownZone extends LiquidityZone {
  /** True if the zone is highlighted. Other zones are pale and have no label. */
  isStrong: boolean;
  /** By what share the zone has grown in the last three minutes (0.1 means 10 %), or null if that is unknown. */
  trend: number | null;
  standMinutes: number | null;
}

/** Which zones the user wants to see. */
export type ZoneChoice = Readonly<Pick<ZonesSettings, "minNotionalUsd" | "maxZones" | "staerkste" | "standfest">>;

export interface CurrentZones {
  all: readonly LiquidityZone[];
  /** The zones to draw, the largest first. */
  shown: readonly ShownZone[];
  walls: readonly WallEvent[];
  /** True if neither an order book nor a liquidation has arrived yet. */
  isWaiting: boolean;
  /** The order books from which the zones were calculated. A book without current data is left out. */
  books: readonly ("Spot" | "Futures")[];
}

/**
 * The maximum age of the spot market's order book. An older book isn't used, because its orders may be gone. The book
 * is normally updated every second.
 */
const SPOT_MAX_AGE_MS = 15_000;

/**
 * Returns the zones at the time `now` (UTC). `tracker` finds large orders ("walls") that have gone. For this, it needs
 * `steady`, the time of a clock that never goes back.
 */
export function currentZones(
  { minutes, liquidations, ...held }: Readonly<ZoneSources>,
  settings: ZoneChoice,
  tracker: LiquidityZoneTracker,
  now: number,
  steady: number,
): CurrentZones {
  const spot = held.spot && isFreshBook(held.spot.ts, now, SPOT_MAX_AGE_MS) ? held.spot : null;
  const futures = held.futures && isFreshBook(held.futures.ts, now, held.futures.maxAgeMs) ? held.futures : null;
  const mid = positive(spot?.mid) ?? positive(futures?.mid);
  const books = [spot, futures?.maps].filter((book) => book !== null && book !== undefined);
  const events = [...liquidations.values()];
  const bucket = bookBucketSize((books.length > 0 ? mid : null) ?? medianLevelPrice(events) ?? 0);
  const all = [...detectBookZones(books, bucket, mid), ...detectLiquidationZones(events, bucket, now)];

  const top = selectTopZones(all, settings.minNotionalUsd, settings.maxZones);
  const sizes = top.filter(({ kind }) => kind === "book").map(({ notionalUsd }) => notionalUsd);
  // Report a vanished wall only if it was as large as the smallest wall shown. If no wall is left, use the user's
  // minimum size, because the only large wall may have vanished.
  const least = sizes.length > 0 ? Math.min(...sizes) : (settings.minNotionalUsd ?? 0);
  const walls =
    mid === null ? [] : tracker.update(`${spot && "spot"} ${futures && "futures"}`, all, mid, steady, least);
  const strong = strongestZones(top, mid, settings.staerkste);
  const shown = top.map((zone) => ({
    ...zone,
    isStrong: strong?.has(zone) ?? true,
    trend: mid === null ? null : tracker.trendOf(zone),
    standMinutes: settings.standfest ? zoneAgeMinutes(minutes, zone, now) : null,
  }));
  return {
    all,
    shown,
    walls,
    isWaiting: books.length === 0 && events.length === 0,
    books: [...(spot ? (["Spot"] as const) : []), ...(futures ? (["Futures"] as const) : [])],
  };
}

const positive = (price: number | null | undefined) => (price && price > 0 ? price : null);
