import type { Lookup } from "../../../texts";

/** Returns the timeframe of the candles for a heatmap that shows this many minutes. */
export function heatmapCandleTimeframe(minutes: number): { tf: string; minutes: number } {
  if (minutes <= 90) return { tf: "M1", minutes: 1 };
  if (minutes <= 360) return { tf: "M5", minutes: 5 };
  if (minutes <= 1440) return { tf: "M15", minutes: 15 };
  return minutes <= 10_080 ? { tf: "H1", minutes: 60 } : { tf: "H4", minutes: 240 };
}

/** Returns the preset (in minutes) that matches a span to within 1 %. Returns -1 if none does. */
export const matchSpanPreset = (spanMs: number, presets: readonly number[]): number =>
  presets.find((preset) => Math.abs(preset * 60_000 - spanMs) <= preset * 600) ?? -1;

export function formatWindowLabel(minutes: number, t: Lookup): string {
  if (minutes < 120) return t("liqmap.windowMin", { min: minutes });
  if (minutes < 2880) return t("liqmap.windowHour", { h: Math.round(minutes / 60) });
  return t("liqmap.windowDay", { d: Math.round(minutes / 1440) });
}
