import { useMemo } from "react";
import type { ChartOverlayProps } from "../../chart/contract";
import { useSeriesLayer } from "../../chart/series-layer";
import { useBarsAhead } from "../../chart/use-bars-ahead";
import { ChartNotice } from "../../controls/ChartNotice";
import { coinsPerUnit, requestCoinOf } from "../../feeds/base-coin";
import { worldTime } from "../../state/when";
import { useT } from "../../texts";
import { ClockNotice } from "../overlays/LateNotice";
import { useLiqBlasenSettings } from "../overlays/liq-blasen-store";
import { useServerData } from "../overlays/use-server-data";
import { createBubblesLayer, type ShownBubbles } from "./bubbles-layer";
import { aggregateLiqBubbles, liqBubblesHours, liqBubblesPath, readLiqBubbles } from "./liq-bubbles";

const POLL_MS = 60_000;

/** Shows past liquidations, summed over all exchanges, as circles at their candles. */
export function LiqBubbles(chart: ChartOverlayProps) {
  const t = useT();
  const { panelId, symbol, timeframe, look, barsRef, barsTick } = chart;
  const { minUsd } = useLiqBlasenSettings(panelId);
  const coin = requestCoinOf(symbol);
  const answer = useServerData(liqBubblesPath(coin, timeframe), POLL_MS, readLiqBubbles);
  const barsAhead = useBarsAhead(chart);
  const raw = answer.state === "known" ? answer.data : null;

  // The bars change in place, so `barsTick` tells when to calculate the bubbles again.
  const all = useMemo(() => {
    const since = worldTime() / 1000 - liqBubblesHours(timeframe) * 3600;
    const found = raw && barsAhead !== null ? aggregateLiqBubbles(raw, barsRef.current, { barsAhead, since }) : [];
    return found.map((bubble) => ({ ...bubble, price: bubble.price * coinsPerUnit(symbol) }));
  }, [raw, barsRef, barsTick, barsAhead, symbol, timeframe]);
  const bubbles = useMemo(() => all.filter(({ usd }) => usd >= minUsd), [all, minUsd]);
  const { text } = look.colours;
  const { background } = look.design;
  const shown = useMemo<ShownBubbles>(
    () => ({
      bubbles,
      maxUsd: bubbles.reduce((max, { usd }) => Math.max(max, usd), 0),
      colours: { text, background },
    }),
    [bubbles, text, background],
  );
  useSeriesLayer(chart, createBubblesLayer, shown);

  if (answer.state === "failed") return <ChartNotice tone="neutral">{t("liqBlasen.unavailable")}</ChartNotice>;
  if (raw?.length === 0) return <ChartNotice tone="neutral">{t("liqBlasen.empty", { coin })}</ChartNotice>;
  if (raw && barsAhead === null) return <ClockNotice overlay={t("liqBlasen.toggleLabel")} />;
  if (all.length > 0 && bubbles.length === 0)
    return <ChartNotice tone="neutral">{t("liqBlasen.filtered")}</ChartNotice>;
  return null;
}
