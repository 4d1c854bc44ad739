import { useEffect, useMemo, useState } from "react";
import type { ChartOverlayProps } from "../../chart/contract";
import { useSeriesLayer } from "../../chart/series-layer";
import { useBarsAhead } from "../../chart/use-bars-ahead";
import { ChartNotice } from "../../controls/ChartNotice";
import { awakeNow } from "../../state/when";
import { useT } from "../../texts";
import { ClockNotice, LateNotice } from "../overlays/LateNotice";
import { classifyPressureBars, type Pressure } from "./pressure-bars";
import { createPressureLayer, type ShownPressure } from "./pressure-layer";
import { getTakerBuyData, isUntraded, type TakerMap } from "./taker-buy-data";

const LOOK_EVERY_MS = 5000;
/** The pause between two checks while the first data loads. */
const WAIT_MS = 500;
/** If no data has come after this time, a notice appears. */
const PATIENCE_MS = 20_000;

interface Found {
  marks: ReadonlyMap<number, Pressure>;
  /** Why there is no data, as the key of a text. Null if there is data. */
  lack: "druckKerzen.keineDaten" | "druckKerzen.binanceStill" | null;
}

const SILENT: Found = { marks: new Map(), lack: "druckKerzen.binanceStill" };
const UNTRADED: Found = { marks: new Map(), lack: "druckKerzen.keineDaten" };

/** Colours the candles in which buyers or sellers were unusually strong. */
export function PressureCandles(chart: ChartOverlayProps) {
  const t = useT();
  const { symbol, timeframe, chartKind, barsRef, barsTick } = chart;
  const { bull, bear } = chart.look.design;
  const barsAhead = useBarsAhead(chart);
  const isCandleChart = chartKind === "candles";
  const [found, setFound] = useState<Found | null>(null);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const since = awakeNow();
    let read: TakerMap | null = null;
    const look = () => {
      const bars = barsRef.current;
      if (!isCandleChart || bars.length === 0 || barsAhead === null) return setFound(null);
      const taker = getTakerBuyData(symbol, timeframe, bars, barsAhead);
      if (!taker) setFound(isUntraded(symbol, timeframe) ? UNTRADED : SILENT);
      else if (taker !== read) setFound({ marks: classifyPressureBars(bars, taker), lack: null });
      read = taker;
      const isFirstLoad = !taker && awakeNow() - since < PATIENCE_MS;
      timer = setTimeout(look, isFirstLoad ? WAIT_MS : LOOK_EVERY_MS);
    };
    look();
    return () => clearTimeout(timer);
  }, [symbol, timeframe, isCandleChart, barsAhead, barsRef, barsTick]);

  const marks = found?.marks;
  const shown = useMemo<ShownPressure | null>(
    () => (marks ? { marks, bars: barsRef, bull, bear } : null),
    [marks, barsRef, bull, bear],
  );
  useSeriesLayer(chart, createPressureLayer, shown);

  if (!isCandleChart) return <ChartNotice tone="neutral">{t("druckKerzen.nurKerzen")}</ChartNotice>;
  if (barsAhead === null) return <ClockNotice overlay={t("druckKerzen.toggleLabel")} />;
  if (!found?.lack) return null;
  return (
    <LateNotice key={`${symbol} ${timeframe}`} afterMs={PATIENCE_MS}>
      {t(found.lack)}
    </LateNotice>
  );
}
