import type { LiquidityZone } from "./zone";

/** A wall that lost most of its money. */
export interface WallEvent {
  /** "traded": the price reached it; "pulled": the price never came near. */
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

/** What a wall has gained or lost is told against so long ago. */
const TREND_MS = 180_000;
const COMPARED_MS = 120_000;
const KEPT_MS = TREND_MS + 30_000;
/** A wall is gone when no more of it is left. */
const GONE_SHARE = 0.5;
/** A wall told of is silent for so long. */
const SILENT_MS = 300_000;
/** How near to a wall, as a share of its price, the price counts as having reached it. */
const REACHED = 0.0002;

/** Watches the walls of one book over a few minutes. */
export class LiquidityZoneTracker {
  /** Oldest first. */
  private _looks: Look[] = [];
  private _told: { wall: Wall; at: number }[] = [];
  private _book = "";

  /**
   * Takes in what a book shows now, and tells of its walls that have gone. `leastUsd` is the least size worth telling of; 0
   * tells of none. Times are those of a clock that never runs backwards. The walls of another book are not compared.
   */
  update(book: string, zones: readonly LiquidityZone[], mid: number, now: number, leastUsd: number): WallEvent[] {
    if (book !== this._book) {
      this._book = book;
      this._looks = [];
      this._told = [];
    }
    const look: Look = { at: now, mid, walls: zones.filter(isWall) };
    this._looks = [...this._looks.filter(({ at }) => at >= now - KEPT_MS), look];
    this._told = this._told.filter(({ at }) => at > now - SILENT_MS);
    const before = this._lookAt(now - COMPARED_MS);
    if (!before || !(leastUsd > 0)) return [];

    const mids = this._looks.filter(({ at }) => at >= before.at).map((each) => each.mid);
    const [highest, lowest] = [Math.max(...mids), Math.min(...mids)];
    return before.walls.flatMap((wall) => {
      const { side, price, priceLow, priceHigh, notionalUsd: usdBefore } = wall;
      const usdNow = sumOver(look, wall);
      if (usdBefore < leastUsd || usdNow > usdBefore * (1 - GONE_SHARE)) return [];
      if (this._told.some((told) => isOver(told.wall, wall))) return [];
      this._told.push({ wall, at: now });
      const near = price * REACHED;
      const isReached = side === "ask" ? highest >= priceLow - near : lowest <= priceHigh + near;
      return [{ end: isReached ? "traded" : "pulled", side, price, usdBefore, usdNow }];
    });
  }

  /** By what share a wall has grown in the last three minutes; null where it is new, or not known for so long. */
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
