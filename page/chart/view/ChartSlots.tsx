import { memo, type ReactNode, useMemo, useState } from "react";
import { ChartNotice } from "../../controls/ChartNotice";
import { failedLine, SafetyNet } from "../../controls/SafetyNet";
import { useLoaded } from "../../ui";
import type { ChartOverlayProps } from "../contract";
import { type ChartPlace, type ChartSlot, useChartOverlays } from "../overlays";

interface Props {
  place: ChartPlace;
  chart: ChartOverlayProps;
}

/**
 * Shows all overlays of one place in a chart panel. Each overlay has an error boundary, so it can't break the others.
 */
export const ChartSlots = memo(function ChartSlots({ place, chart }: Props) {
  return useChartOverlays()[place]?.map((slot) => (
    <ChartNet key={slot.id} overChart={place === "surface"}>
      <Slot slot={slot} chart={chart} />
    </ChartNet>
  ));
});

/**
 * An error boundary for an additional component of a chart panel. If the component lies on the chart itself
 * (`overChart`), its error is shown among the notices at the top of the chart. Otherwise, for example in the header,
 * the error is shown in the component's place.
 */
function ChartNet({ overChart, children }: { overChart: boolean; children: ReactNode }) {
  return <SafetyNet fallback={overChart ? failedOverChart : failedLine}>{children}</SafetyNet>;
}

const failedOverChart = (again: () => void) => <ChartNotice tone="danger">{failedLine(again)}</ChartNotice>;

const always = () => true;

function Slot({ slot, chart }: { slot: ChartSlot; chart: ChartOverlayProps }) {
  const useShown = slot.useShown ?? always;
  return useShown(chart.panelId) ? <Content load={slot.load} chart={chart} /> : null;
}

function Content({ load, chart }: { load: ChartSlot["load"]; chart: ChartOverlayProps }) {
  const Loaded = useLoaded(load);
  const guarded = useGuardedListeners(chart);
  return Loaded ? <Loaded {...guarded} /> : null;
}

/**
 * An error boundary catches only errors while rendering. So this hook keeps the errors of frame and price listeners,
 * and throws them again while rendering.
 */
function useGuardedListeners(chart: ChartOverlayProps): ChartOverlayProps {
  const [failure, setFailure] = useState<{ error: unknown } | null>(null);
  if (failure) throw failure.error;
  const { onFrame, onPrice } = chart;
  const listeners = useMemo(() => {
    const guard = (listen: typeof onFrame) => (listener: () => void) =>
      listen(() => {
        try {
          listener();
        } catch (error) {
          setFailure({ error });
        }
      });
    return { onFrame: guard(onFrame), onPrice: guard(onPrice) };
  }, [onFrame, onPrice]);
  return useMemo(() => ({ ...chart, ...listeners }), [chart, listeners]);
}
