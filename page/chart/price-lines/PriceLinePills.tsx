import { useEffect, useLayoutEffect, useMemo, useRef } from "react";
import { SettingsStore } from "../../state/settings-store";
import type { ChartHandles, PriceLine } from "../contract";
import { claimPress, quietly } from "../kit";
import { NativeLines } from "./native-lines";
import { type PillHands, PriceLinePill } from "./PriceLinePill";
import styles from "./PriceLines.module.css";
import { PillDrag } from "./pill-drag";
import { PillPlacer } from "./pill-placer";
import { type PriceLineFigures, priceLinePillText } from "./texts";
import { useArmedRemove } from "./use-armed-remove";

type Chart = Pick<ChartHandles, "chartRef" | "seriesRef" | "containerRef" | "chartVersion">;

interface Props {
  chart: Chart;
  /** In the order in which they are drawn; where two share a price the first one's pill stays there. */
  lines: readonly PriceLine[];
  figures: PriceLineFigures;
  onDraggingChange: (dragging: boolean) => void;
}

/** Shows levels on a chart: each as a line of the kit, and as a pill that can be dragged, removed or clicked. */
export function PriceLinePills({ chart, lines, figures, onDraggingChange }: Props) {
  const latest = useRef({ lines, figures, onDraggingChange });
  latest.current = { lines, figures, onDraggingChange };
  const layer = useRef<HTMLDivElement>(null);
  const { armed, remove } = useArmedRemove((id) => lineOf(latest.current.lines, id));

  const { chartRef, seriesRef, containerRef } = chart;
  const { placer, drag, hands } = useMemo(() => {
    const placer = new PillPlacer();
    const drag = new PillDrag({
      priceAt: (y) => quietly(() => seriesRef.current?.coordinateToPrice(y)),
      digits: () => latest.current.figures.digits,
      lineOf: (id) => lineOf(latest.current.lines, id),
      onDraggingChange: (dragging) => latest.current.onDraggingChange(dragging),
    });
    const hands: PillHands = {
      mount: (id, element) => placer.add(id, element),
      press: (id, event) => {
        const line = lineOf(latest.current.lines, id);
        if (!line || event.button !== 0) return;
        claimPress(event.nativeEvent, chartRef.current);
        event.currentTarget.setPointerCapture(event.pointerId);
        drag.start(line);
      },
      move: (event) => {
        const top = containerRef.current?.getBoundingClientRect().top;
        if (drag.id !== null && top !== undefined) drag.moveTo(event.clientY - top);
      },
      release: () => drag.end(),
      remove,
      click: (id) => lineOf(latest.current.lines, id)?.onClick?.(),
    };
    return { placer, drag, hands };
  }, [chartRef, seriesRef, containerRef, remove]);

  useEffect(() => () => drag.cancel(), [drag]);
  useEffect(() => {
    if (drag.id !== null && !lineOf(lines, drag.id)) drag.cancel();
  }, [drag, lines]);
  const native = useNativeLines(chart, lines);

  const density = SettingsStore((state) => state.density);
  useEffect(() => placer.measureAgain(), [placer, density]);

  const hasLines = lines.length > 0;
  useLayoutEffect(() => {
    if (!hasLines) return;
    const yOf = (price: number) => quietly(() => seriesRef.current?.priceToCoordinate(price)) ?? null;
    let scaleWidth = 0;
    const place = () => {
      frame = requestAnimationFrame(place);
      const chart = chartRef.current;
      const pane = chart && quietly(() => chart.paneSize());
      placer.place(latest.current.lines, yOf, pane?.height || Number.POSITIVE_INFINITY, drag);
      if (pane) native.current?.setNarrow(pane.width < NARROW_PX);
      if (!latest.current.lines.some(({ schildOrt }) => schildOrt === "rechts")) return;
      const width = (chart && quietly(() => chart.priceScale("right").width())) || SCALE_WIDTH_GUESS;
      if (width === scaleWidth) return;
      scaleWidth = width;
      layer.current?.style.setProperty("--scale-width", `${width}px`);
    };
    let frame = requestAnimationFrame(place);
    return () => cancelAnimationFrame(frame);
  }, [hasLines, placer, drag, native, chartRef, seriesRef]);

  return (
    <div ref={layer} className={styles.layer}>
      {lines.map((line) => (
        <PriceLinePill
          key={line.id}
          line={line}
          text={priceLinePillText(line, figures)}
          armed={armed === line.id}
          hands={hands}
        />
      ))}
    </div>
  );
}

const SCALE_WIDTH_GUESS = 60;
const NARROW_PX = 480;

const lineOf = (lines: readonly PriceLine[], id: string) => lines.find((line) => line.id === id);

function useNativeLines({ seriesRef, chartVersion }: Chart, lines: readonly PriceLine[]) {
  const native = useRef<NativeLines | null>(null);
  // Another version is another chart, with another series that has none of the lines yet.
  useEffect(() => {
    const series = seriesRef.current;
    const own = series && new NativeLines(series);
    native.current = own;
    return () => own?.clear();
  }, [seriesRef, chartVersion]);
  useEffect(() => native.current?.sync(lines), [lines, chartVersion]);
  return native;
}
