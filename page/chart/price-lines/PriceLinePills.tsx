import { type PointerEvent, useEffect, useLayoutEffect, useMemo, useRef, useSyncExternalStore } from "react";
import { SettingsStore } from "../../state/settings-store";
import type { Candle } from "../../state/types";
import type { ChartHandles, PriceLine } from "../contract";
import { type ChartApi, claimPress, kitTime, quietly } from "../kit";
import { NativeLines } from "./native-lines";
import { type PillHands, PriceLinePill } from "./PriceLinePill";
import styles from "./PriceLines.module.css";
import { PillDrag, type PillPress } from "./pill-drag";
import { PillPlacer } from "./pill-placer";
import { type PriceLineFigures, priceLinePillText } from "./texts";
import { useArmedRemove } from "./use-armed-remove";

type Chart = Omit<ChartHandles, "whitespaceSeriesRef" | "visibleBars" | "barsTick">;

interface Props {
  chart: Chart;
  /** In the order in which they are drawn; where two share a price the first one's pill stays there. */
  lines: readonly PriceLine[];
  figures: Omit<PriceLineFigures, "refPrice">;
  onDraggingChange: (dragging: boolean) => void;
}

/** Shows levels on a chart: each as a line of the kit, and as a pill that can be dragged, removed or clicked. */
export function PriceLinePills({ chart, lines, figures, onDraggingChange }: Props) {
  const latest = useRef({ lines, figures, onDraggingChange });
  latest.current = { lines, figures, onDraggingChange };
  const layer = useRef<HTMLDivElement>(null);
  const { armed, remove } = useArmedRemove((id) => lineOf(latest.current.lines, id));

  const { chartRef, seriesRef, containerRef, barsRef, onFrame, requestFrame, onPrice } = chart;
  const { placer, drag, hands } = useMemo(() => {
    const placer = new PillPlacer();
    const drag = new PillDrag({
      priceAt: (y) => quietly(() => seriesRef.current?.coordinateToPrice(y)),
      digits: () => latest.current.figures.digits,
      lineOf: (id) => lineOf(latest.current.lines, id),
      onDraggingChange: (dragging) => latest.current.onDraggingChange(dragging),
      requestFrame,
    });
    const pressOf = ({ pointerId, clientY }: PointerEvent): PillPress => {
      const top = containerRef.current?.getBoundingClientRect().top ?? 0;
      return { pointerId, y: clientY - top };
    };
    const hands: PillHands = {
      mount: (id, element) => placer.add(id, element),
      press: (id, event) => {
        const line = lineOf(latest.current.lines, id);
        if (!line || event.button !== 0) return;
        claimPress(event.nativeEvent, chartRef.current);
        event.currentTarget.setPointerCapture(event.pointerId);
        drag.start(line, pressOf(event));
      },
      move: (event) => drag.move(pressOf(event)),
      release: ({ pointerId }) => drag.end(pointerId),
      remove,
      click: (id) => lineOf(latest.current.lines, id)?.onClick?.(),
    };
    return { placer, drag, hands };
  }, [chartRef, seriesRef, containerRef, requestFrame, remove]);

  // In another chart the pointer would stand at another price.
  const { chartVersion } = chart;
  useEffect(() => () => drag.cancel(), [drag, chartVersion]);
  useEffect(() => {
    if (drag.id !== null && !lineOf(lines, drag.id)?.draggable) drag.cancel();
  }, [drag, lines]);
  const native = useNativeLines(chart, lines);

  const density = SettingsStore((state) => state.density);
  useEffect(() => {
    placer.measureAgain();
    requestFrame();
  }, [placer, density, requestFrame]);

  const hasLines = lines.length > 0;
  const refPrice = useSyncExternalStore(hasLines ? onPrice : never, () => barsRef.current.at(-1)?.close ?? 0);
  useLayoutEffect(() => {
    if (!hasLines) return;
    const yOf = (price: number) => quietly(() => seriesRef.current?.priceToCoordinate(price)) ?? null;
    let scaleWidth = 0;
    return onFrame(() => {
      drag.deliver();
      const chart = chartRef.current;
      const pane = chart && quietly(() => chart.paneSize());
      placer.place(latest.current.lines, yOf, pane?.height || Number.POSITIVE_INFINITY, drag);
      if (chart && pane) native.current?.setNamesAll(hasRoomForNames(chart, pane.width, barsRef.current.at(-1)));
      if (!latest.current.lines.some(({ schildOrt }) => schildOrt === "rechts")) return;
      const width = (chart && quietly(() => chart.priceScale("right").width())) || SCALE_WIDTH_GUESS;
      if (width === scaleWidth) return;
      scaleWidth = width;
      layer.current?.style.setProperty("--scale-width", `${width}px`);
    });
  }, [hasLines, placer, drag, native, chartRef, seriesRef, barsRef, onFrame]);

  return (
    <div ref={layer} className={styles.layer}>
      {lines.map((line) => (
        <PriceLinePill
          key={line.id}
          line={line}
          text={priceLinePillText(line, { ...figures, refPrice })}
          armed={armed === line.id}
          hands={hands}
        />
      ))}
    </div>
  );
}

const never = () => () => {};

const SCALE_WIDTH_GUESS = 60;
/** Twice the width of a long name on the axis, in heights of its text. */
const NAMES_EM = 32;

/** Names on the axis lie over the chart where a trader looks most: at the newest candles and the room before them. */
function hasRoomForNames(chart: ChartApi, width: number, newest: Candle | undefined): boolean {
  const x = newest && quietly(() => chart.timeScale().timeToCoordinate(kitTime(newest.time)));
  return width - (x ?? 0) > NAMES_EM * (quietly(() => chart.options().layout.fontSize) ?? 0);
}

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
