import { useEffect, useMemo, useReducer } from "react";
import type { ChartOverlayProps } from "../../chart/contract";
import { quietly } from "../../chart/kit";
import { useSeriesLayer } from "../../chart/series-layer";
import { useT } from "../../texts";
import { periodStart } from "../maths/times";
import { buildSessionProfiles, computeOverlayProfile, selectProfileBars } from "./overlay-profiles";
import { createProfileLayer, type ShownProfiles } from "./profile-layer";
import { type ProfileOverlaySettings, useProfileOverlaySettings } from "./profile-store";

/** Shows behind the candles how much was traded at each price. */
export function VolumeProfile(chart: ChartOverlayProps) {
  const { panelId, look, barsTick, chartVersion } = chart;
  const settings = useProfileOverlaySettings(panelId);
  const { bereich } = settings;
  const viewTick = useViewTick(chart, bereich === "sichtbar");
  // The bars and the view change in place, so `barsTick` and `viewTick` tell when to calculate the profiles again.
  const profiles = useMemo(
    () => profilesOf(chart, bereich),
    [chart.barsRef, bereich, barsTick, viewTick, chartVersion],
  );
  const name = useT()("profilOverlay.toggleLabel");
  const { need, barsRef } = chart;
  useEffect(() => {
    const newest = barsRef.current.at(-1);
    const period = PERIODS[bereich];
    need(name, period && newest ? { since: periodStart(newest.time, period) } : null);
  }, [need, barsRef, name, bereich, barsTick]);
  useEffect(() => () => void need(name, null), [need, name]);
  const { text } = look.colours;
  const { background } = look.design;
  const shown = useMemo<ShownProfiles>(
    () => ({ ...profiles, settings, colours: { text, background } }),
    [profiles, settings, text, background],
  );
  useSeriesLayer(chart, createProfileLayer, shown);
  return null;
}

/**
 * For each range that the user can choose: the period (day, week, month) whose bars must all be loaded. Null for the
 * visible bars, which are loaded anyway.
 */
const PERIODS = {
  sichtbar: null,
  tag: "tag",
  woche: "woche",
  jeTag: "tag",
  jeWoche: "woche",
  jeMonat: "monat",
} as const;

function profilesOf({ barsRef, chartRef, visibleBars }: ChartOverlayProps, bereich: ProfileOverlaySettings["bereich"]) {
  const bars = barsRef.current;
  if (bereich === "jeTag" || bereich === "jeWoche" || bereich === "jeMonat")
    return { sessions: buildSessionProfiles(bars, PERIODS[bereich]) };
  const isDrawn = Boolean(quietly(() => chartRef.current?.timeScale().getVisibleRange()));
  return {
    single: computeOverlayProfile(selectProfileBars(bars, bereich, isDrawn ? visibleBars() : "unknown")),
  };
}

const RECOMPUTE_MS = 80;

/** Returns a counter that grows when other bars have come into view, at most every 80 ms. */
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
