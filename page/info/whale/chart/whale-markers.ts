import { lastBarAt } from "../../../chart/last-bar-at";
import type { CandleMarker } from "../../../chart/use-series-markers";
import type { Candle } from "../../../state/types";
import { formatShort } from "../../../ui/format";
import type { WhaleCluster, WhaleFeed, WhaleTrade } from "../whale-data";
import { leastUsdOf, type WhaleChartMode } from "./whale-chart-mode";

const MOST_CLUSTERS = 10;
const MOST_MARKERS = 60;
const MILLION = 1_000_000;

/**
 * Returns the markers for a chart, sorted by time: circles for clusters (several large purchases or sales within a
 * short time), and arrows for the largest single trades. Markers before the first candle are left out.
 */
export function whaleMarkers(
  feed: WhaleFeed,
  mode: WhaleChartMode,
  bars: readonly Pick<Candle, "time">[],
): CandleMarker[] {
  if (mode === "aus") return [];
  const clusters = feed.ballungen.slice(0, MOST_CLUSTERS).map(clusterMarker).filter(hasTime);
  const least = leastUsdOf(mode);
  const wanted = least === null ? [] : feed.trades.filter(({ usd }) => usd >= least);
  const trades = largest(wanted, MOST_MARKERS - clusters.length)
    .map(tradeMarker)
    .filter(hasTime);
  return [...clusters, ...trades].filter(({ time }) => lastBarAt(bars, time) >= 0).sort((a, b) => a.time - b.time);
}

function clusterMarker({ seite, bis, usd, anzahl, adressen }: WhaleCluster): CandleMarker {
  const isBuy = seite === "kauf";
  const isBig = usd >= 5 * MILLION || (adressen >= 3 && usd >= 2 * MILLION);
  const isLarge = isBig || usd >= 2 * MILLION;
  return {
    time: secondsOf(bis),
    position: isBuy ? "belowBar" : "aboveBar",
    color: isBuy ? "#22c55e" : "#ef4444",
    shape: "circle",
    size: isBig ? 2 : isLarge ? 1.5 : 1,
    weight: usd,
    ...(isLarge && { text: `${anzahl}× ${formatShort(usd)} · ${adressen}A` }),
  };
}

function tradeMarker({ zeit, seite, usd }: WhaleTrade): CandleMarker {
  const look =
    seite === "kauf"
      ? ({ position: "belowBar", color: "#16a34a", shape: "arrowUp" } as const)
      : ({ position: "aboveBar", color: "#dc2626", shape: "arrowDown" } as const);
  return { time: secondsOf(zeit), ...look, weight: usd, text: formatShort(usd) };
}

const largest = (trades: readonly WhaleTrade[], count: number) =>
  trades.length <= count ? trades : [...trades].sort((a, b) => b.usd - a.usd).slice(0, count);

const secondsOf = (time: string) => Math.floor(Date.parse(time) / 1000);
const hasTime = ({ time }: CandleMarker) => Number.isFinite(time);
