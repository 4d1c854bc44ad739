import type { LiquidityZone } from "./zone";

/** Reports that a wall has lost at least half of its dollars. A wall is a price range with unusually large orders. */
export interface WallEvent {
  /** "traded": the price reached the wall, so the orders were probably filled. "pulled": the orders were cancelled. */
  end: "traded" | "pulled";
  side: "bid" | "ask";
  price: number;
  usdBefore: number;
  usdNow: number;
}

type Wall = LiquidityZone & { side: "bid" | "ask" };

interface Look {
  at: number;
  mid: number;
  walls: readonly Wall[];
}

/** The trend of a wall is the change of its size within this time. */
const TREND_MS = 180_000;
const COMPARED_MS = 120_000;
const KEPT_MS = TREND_MS + 30_000;
/** A wall counts as gone when it has lost this share of its dollars. */
const GONE_SHARE = 0.5;
/** For this long, a wall that was reported isn't reported again. */
const SILENT_MS = 300_000;
/** A price this close to a wall counts as having reached the wall. The value is a share of the wall's price. */
const REACHED = 0.0002;

/** Compares the walls (unusually large orders) of an order book over a few minutes, to find those that have gone. */
export class LiquidityZoneTracker {
  /** The price and the walls at each update of the last minutes, the oldest first. */
  private _looks: Look[] = [];
  private _reported: { wall: Wall; at: number }[] = [];
  private _book = "";

  /**
   * Stores the book's current zones, and returns the walls (zones with unusually large orders) that have gone in the
   * last two minutes. `leastUsd` is the minimum size of a reported wall; 0 reports none. `now` must come from a clock
   * that never runs backwards. When `book` changes, the tracker starts again, because the walls of different books
   * can't be compared.
   */
  update(book: string, zones: readonly LiquidityZone[], mid: number, now: number, leastUsd: number): WallEvent[] {
    if (book !== this._book) {
      this._book = book;
      this._looks = [];
      this._reported = [];
    }
    const look: Look = { at: now, mid, walls: zones.filter(isWall) };
    this._looks = [...this._looks.filter(({ at }) => at >= now - KEPT_MS), look];
    this._reported = this._reported.filter(({ at }) => at > now - SILENT_MS);
    const before = this._lookAt(now - COMPARED_MS);
    if (!before || !(leastUsd > 0)) return [];

    const mids = this._looks.filter(({ at }) => at >= before.at).map((each) => each.mid);
    const [highest, lowest] = [Math.max(...mids), Math.min(...mids)];
    return before.walls.flatMap((wall) => {
      const { side, price, priceLow, priceHigh, notionalUsd: usdBefore } = wall;
      const usdNow = sumOver(look, wall);
      if (usdBefore < leastUsd || usdNow > usdBefore * (1 - GONE_SHARE)) return [];
      if (this._reported.some((told) => isOver(told.wall, wall))) return [];
      this._reported.push({ wall, at: now });
      const near = price * REACHED;
      const isReached = side === "ask" ? highest >= priceLow - near : lowest <= priceHigh + near;
      return [{ end: isReached ? "traded" : "pulled", side, price, usdBefore, usdNow }];
    });
  }

  /** Returns by what share a wall has grown in the last three minutes, or null if its earlier size is unknown. */
  trendOf(zone: LiquidityZone): number | null {
    const newest = this._looks.at(-1);
    const before = newest && this._lookAt(newest.at - TREND_MS);
    const usd = before && isWall(zone) ? sumOver(before, zone) : 0;
    return usd > 0 ? zone.notionalUsd / usd - 1 : null;
  }

  private _lookAt = (time: number) => this._looks.findLast(({ at }) => at <= time);
}

const isWall = (zone: LiquidityZone): zone is Wall =>
  zone.kind === "book" && (zone.side === "bid" || zone.side === "ask");

const isOver = (first: Wall, second: Wall) =>
  first.side === second.side && first.priceLow <= second.priceHigh && second.priceLow <= first.priceHigh;

const sumOver = ({ walls }: Look, wall: Wall) =>
  walls.reduce((sum, other) => (isOver(other, wall) ? sum + other.notionalUsd : sum), 0);
