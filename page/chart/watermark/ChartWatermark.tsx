import { useEffect } from "react";
import type { ChartOverlayProps } from "../contract";
import { quietly } from "../kit";
import { createWatermark } from "./watermark";

export function ChartWatermark({ look, seriesRef, chartVersion }: ChartOverlayProps) {
  const isShown = look.design.watermark;
  // When `chartVersion` changes, the panel has a new series, so attach the watermark again.
  useEffect(() => {
    const series = seriesRef.current;
    if (!isShown || !series) return;
    const watermark = createWatermark();
    series.attachPrimitive(watermark);
    return () => void quietly(() => series.detachPrimitive(watermark));
  }, [isShown, seriesRef, chartVersion]);
  return null;
}
