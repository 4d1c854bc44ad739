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

/** All that hangs in one place of a chart panel, each piece over a net of its own. */
export const ChartSlots = memo(function ChartSlots({ place, chart }: Props) {
  return useChartOverlays()[place]?.map((slot) => (
    <ChartNet key={slot.id} overChart={place === "surface"}>
      <Slot slot={slot} chart={chart} />
    </ChartNet>
  ));
});

/** What fails on the chart itself says so at its top, and covers no candles. */
export function ChartNet({ overChart, children }: { overChart: boolean; children: ReactNode }) {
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

/** A net only catches what is thrown while rendering: an error in a listener is thrown again there. */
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
