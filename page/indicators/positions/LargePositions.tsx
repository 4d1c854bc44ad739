import { useMemo } from "react";
import type { ChartOverlayProps } from "../../chart/contract";
import { useSeriesLayer } from "../../chart/series-layer";
import { useBarsAhead } from "../../chart/use-bars-ahead";
import { ChartNotice } from "../../controls/ChartNotice";
import { coinsPerUnit, requestCoinOf } from "../../feeds/base-coin";
import { useT } from "../../texts";
import { usePositionenSettings } from "../overlays/positionen-store";
import { useServerData } from "../overlays/use-server-data";
import { largePositionsPath, positionsPerUnit, readLargePositions } from "./large-positions";
import { buildPositionLines } from "./position-lines";
import { byWeight, createPositionLinesLayer, type ShownPositions } from "./position-lines-layer";

const POLL_MS = 60_000;

/** Shows the prices at which large positions of other traders would be liquidated. */
export function LargePositions(chart: ChartOverlayProps) {
  const t = useT();
  const { panelId, symbol, timeframe, barsRef, barsTick } = chart;
  const { background } = chart.look.design;
  const settings = usePositionenSettings(panelId);
  const path = largePositionsPath(requestCoinOf(symbol), timeframe, settings.filter);
  const answer = useServerData(path, POLL_MS, readLargePositions);
  const known = answer.state === "known" ? answer.data : null;
  const data = useMemo(() => known && positionsPerUnit(known, coinsPerUnit(symbol)), [known, symbol]);
  // Draw the lines even if the account's clock is unknown: only their left ends may be wrong, by some hours.
  const barsAhead = useBarsAhead(chart) ?? 0;
  // The bars change in place, so `barsTick` tells when to build the lines again.
  const shown = useMemo<ShownPositions>(
    () => ({
      lines: data ? buildPositionLines(data, barsRef.current, settings, barsAhead).sort(byWeight) : [],
      background,
    }),
    [data, barsRef, barsTick, settings, barsAhead, background],
  );
  useSeriesLayer(chart, createPositionLinesLayer, shown);

  if (answer.state === "loading" || shown.lines.length > 0) return null;
  const text = answer.state === "failed" ? "positionen.fehler" : data ? "positionen.leer" : "positionen.nurCoins";
  return <ChartNotice tone="neutral">{t(text)}</ChartNotice>;
}
