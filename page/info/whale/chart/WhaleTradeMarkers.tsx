import { useEffect } from "react";
import type { ChartOverlayProps } from "../../../chart/contract";
import { CHART_CONTROLS } from "../../../chart/price-lines/chart-controls";
import { useSeriesMarkers } from "../../../chart/use-series-markers";
import { isCoin, requestCoinOf } from "../../../feeds/base-coin";
import { useAnswer } from "../../../state/use-answer";
import { steadyNow } from "../../../state/when";
import { useT } from "../../../texts";
import { Select } from "../../../ui";
import { fetchWhaleFeed, type WhaleFeed } from "../whale-data";
import styles from "./WhaleTradeMarkers.module.css";
import { WHALE_CHART_MODES, WhaleChartStore } from "./whale-chart-mode";
import { whaleMarkers } from "./whale-markers";

const POLL_MS = 60_000;
const KNOWN_FOR_MS = 600_000;
/** How long the last data is shown while newer requests fail. */
const HOLDS_MS = 3 * POLL_MS;

/** Marks the trades of large traders in the chart's coin, and lets the user choose which of them are shown. */
export function WhaleTradeMarkers(chart: ChartOverlayProps) {
  const coin = chart.crypto.connected && isCoin(chart.symbol) ? requestCoinOf(chart.symbol) : null;
  return coin && <CoinMarkers key={coin} coin={coin} chart={chart} />;
}

function CoinMarkers({ coin, chart }: { coin: string; chart: ChartOverlayProps }) {
  const t = useT();
  const mode = WhaleChartStore((state) => state.mode);
  const feed = useCoinFeed(coin, mode !== "aus");
  const { seriesRef, barsRef, chartVersion, barsTick } = chart;

  const showMarkers = useSeriesMarkers({ seriesRef, barsRef, chartVersion }, "trades");
  useEffect(() => {
    showMarkers(feed ? whaleMarkers(feed, mode, barsRef.current) : []);
  }, [feed, mode, showMarkers, barsRef, chartVersion, barsTick]);

  return (
    <div className={styles.corner} data-chart-corner {...CHART_CONTROLS}>
      <Select
        label={t("walChart.titel")}
        hideLabel
        title={t("walChart.titel")}
        value={mode}
        options={WHALE_CHART_MODES.map(([value, { text }]) => ({ value, label: t(text) }))}
        onChange={(next) => WhaleChartStore.setState({ mode: next })}
      />
    </div>
  );
}

/** The last data of each coin, so that a chart that is opened again shows its markers immediately. */
const lastFeeds = new Map<string, { feed: WhaleFeed; at: number }>();

/** Returns null if there is no recent data. */
function useCoinFeed(coin: string, isWanted: boolean): WhaleFeed | null {
  const ask = async () => {
    const feed = await fetchWhaleFeed(coin);
    lastFeeds.set(coin, { feed, at: steadyNow() });
    return feed;
  };
  const source = isWanted ? { everyMs: POLL_MS, holdsMs: HOLDS_MS, restsHidden: true, ask } : null;
  const { value, askedAt } = useAnswer(coin, source);
  const last = askedAt === null ? lastFeeds.get(coin) : undefined;
  const before = last && steadyNow() - last.at < KNOWN_FOR_MS ? last.feed : null;
  return isWanted ? (value ?? before) : null;
}
