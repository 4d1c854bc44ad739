import { useEffect, useMemo, useReducer } from "react";
import type { ChartOverlayProps } from "../../chart/contract";
import { quietly } from "../../chart/kit";
import { useSeriesLayer } from "../../chart/series-layer";
import { useBarsAhead } from "../../chart/use-bars-ahead";
import type { Candle } from "../../state/types";
import { periodClock, periodStart } from "../maths/times";
import { buildSessionProfiles, computeOverlayProfile, selectProfileBars } from "./overlay-profiles";
import { createProfileLayer, type ShownProfiles } from "./profile-layer";
import { type ProfileOverlaySettings, useProfileOverlaySettings } from "./profile-store";

/** How much was traded at which price, behind the candles. */
export function VolumeProfile(chart: ChartOverlayProps) {
  const { panelId, timeframe, look, barsTick, chartVersion } = chart;
  const settings = useProfileOverlaySettings(panelId);
  const { bereich } = settings;
  const viewTick = useViewTick(chart, bereich === "sichtbar");
  const barsAhead = useBarsAhead(chart);
  // The counters stand for the bars and the view, which change in place.
  const profiles = useMemo(
    () => profilesOf(chart, bereich, periodClock(barsAhead, timeframe)),
    [chart.barsRef, bereich, barsAhead, timeframe, barsTick, viewTick, chartVersion],
  );
  useEffect(() => {
    const { barsRef, loadOlder } = chart;
    if (lacksBars(barsRef.current, bereich, periodClock(barsAhead, timeframe))) loadOlder();
  }, [chart.barsRef, chart.loadOlder, bereich, barsAhead, timeframe, barsTick]);
  const { text } = look.colours;
  const { background } = look.design;
  const shown = useMemo<ShownProfiles>(
    () => ({ ...profiles, settings, colours: { text, background } }),
    [profiles, settings, text, background],
  );
  useSeriesLayer(chart, createProfileLayer, shown);
  return null;
}

const SESSIONS = { jeTag: "tag", jeWoche: "woche", jeMonat: "monat" } as const;

function profilesOf(
  { barsRef, chartRef, visibleBars }: ChartOverlayProps,
  bereich: ProfileOverlaySettings["bereich"],
  utcOf: (time: number) => number,
) {
  const bars = barsRef.current;
  if (bereich === "jeTag" || bereich === "jeWoche" || bereich === "jeMonat")
    return { sessions: buildSessionProfiles(bars, SESSIONS[bereich], utcOf) };
  const isDrawn = Boolean(quietly(() => chartRef.current?.timeScale().getVisibleRange()));
  return {
    single: computeOverlayProfile(selectProfileBars(bars, bereich, isDrawn ? visibleBars() : "unknown", utcOf)),
  };
}

/** The day or week of one profile began before the first bar. */
function lacksBars(
  bars: readonly Candle[],
  bereich: ProfileOverlaySettings["bereich"],
  utcOf: (time: number) => number,
): boolean {
  const [first, last] = [bars[0], bars.at(-1)];
  if ((bereich !== "tag" && bereich !== "woche") || !first || !last) return false;
  return utcOf(first.time) > periodStart(utcOf(last.time), bereich);
}

const RECOMPUTE_MS = 80;

/** Counts up when other bars have come into view, at most every 80 ms. */
function useViewTick({ onFrame, visibleBars }: ChartOverlayProps, isWanted: boolean): number {
  const [tick, next] = useReducer((count: number) => count + 1, 0);
  useEffect(() => {
    if (!isWanted) return;
    const view = () => Object.values(visibleBars() ?? {}).join();
    let counted = view();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const stop = onFrame(() => {
      if (timer || view() === counted) return;
      timer = setTimeout(() => {
        timer = undefined;
        counted = view();
        next();
      }, RECOMPUTE_MS);
    });
    return () => {
      stop();
      clearTimeout(timer);
    };
  }, [onFrame, visibleBars, isWanted]);
  return tick;
}
