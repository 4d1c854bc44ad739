import { type ComponentType, lazy, Suspense } from "react";
import type { ChartOverlayProps } from "../contract";
import { type ChartOverlay, chartOverlay, type OverlaySlot } from "../overlay-slots";

/** What another room draws in this place, if any; unmounted, it takes off everything it drew. */
export function ChartOverlaySlot({ slot, chart }: { slot: OverlaySlot; chart: ChartOverlayProps }) {
  const overlay = chartOverlay(slot);
  return overlay ? <Registered overlay={overlay} chart={chart} /> : null;
}

function Registered({ overlay, chart }: { overlay: ChartOverlay; chart: ChartOverlayProps }) {
  const useShown = overlay.useShown ?? always;
  const Content = contentOf(overlay);
  return useShown(chart.panelId) ? (
    <Suspense fallback={null}>
      <Content {...chart} />
    </Suspense>
  ) : null;
}

const always = () => true;

const contents = new WeakMap<ChartOverlay, ComponentType<ChartOverlayProps>>();

function contentOf(overlay: ChartOverlay): ComponentType<ChartOverlayProps> {
  const known = contents.get(overlay);
  if (known) return known;
  const content = lazy(async () => ({ default: await overlay.load() }));
  contents.set(overlay, content);
  return content;
}
