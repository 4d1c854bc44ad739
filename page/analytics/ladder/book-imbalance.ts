import type { BookLevel, BookSnapshot } from "../../feeds/streams/books";
import type { Lookup } from "../../texts";
import { formatPrice } from "../../ui";
import type { OrderFlowInsight } from "../source/OrderFlowExplainer";

/** A side with more than this share of the book's volume counts as stronger. */
const IMBALANCE = 0.6;
const WALL_SHARE = 0.25;
const WALL_MIN_LEVELS = 5;

interface Wall {
  price: number;
  share: number;
}

export interface BookImbalance {
  /** The bids' share of the book's total volume. Null if the book is empty. */
  bidShare: number | null;
  bidWall: Wall | null;
  askWall: Wall | null;
}

export function analyzeBookImbalance({ bids, asks }: Pick<BookSnapshot, "bids" | "asks">): BookImbalance {
  const [bidSum, askSum] = [sumOf(bids), sumOf(asks)];
  const sum = bidSum + askSum;
  return { bidShare: sum > 0 ? bidSum / sum : null, bidWall: wallIn(bids, bidSum), askWall: wallIn(asks, askSum) };
}

const sumOf = (levels: readonly BookLevel[]) => levels.reduce((sum, { volume }) => sum + volume, 0);

/** Returns the price level with the most volume if it holds more than a quarter of its side's volume. */
function wallIn(levels: readonly BookLevel[], sum: number): Wall | null {
  if (levels.length < WALL_MIN_LEVELS) return null;
  let wall: Wall | null = null;
  for (const { price, volume } of levels) {
    const share = volume / sum;
    if (share > (wall?.share ?? WALL_SHARE)) wall = { price, share };
  }
  return wall;
}

export function domInsights(
  { bidShare, bidWall, askWall }: BookImbalance,
  t: Lookup,
  digits: number,
): OrderFlowInsight[] {
  const insights: OrderFlowInsight[] = [];
  if (bidShare !== null) {
    const pct = Math.round(bidShare * 100);
    if (bidShare > IMBALANCE) insights.push({ tone: "buyers", text: t("ofexplain.dom.moreBids", { pct }) });
    else if (bidShare < 1 - IMBALANCE)
      insights.push({ tone: "sellers", text: t("ofexplain.dom.moreAsks", { pct: 100 - pct }) });
    else insights.push({ tone: "neutral", text: t("ofexplain.dom.balanced") });
  }
  for (const [key, wall] of [
    ["ofexplain.dom.bidWall", bidWall],
    ["ofexplain.dom.askWall", askWall],
  ] as const)
    if (wall)
      insights.push({
        tone: "info",
        text: t(key, { price: formatPrice(wall.price, digits), pct: Math.round(wall.share * 100) }),
      });
  return insights;
}
