import { type PointerEvent, useEffect, useLayoutEffect, useMemo, useRef, useSyncExternalStore } from "react";
import { endOfAll } from "../../state/end-of-all";
import type { ChartHandles, ChartOverlayProps } from "../contract";
import { claimPress, quietly } from "../kit";
import type { PriceLine } from "../price-line";
import { textsOf } from "../texts/chart-texts";
import { NativeLines } from "./native-lines";
import { type PillActions, PriceLinePill } from "./PriceLinePill";
import styles from "./PriceLines.module.css";
import { PillDrag, type PillPress } from "./pill-drag";
import { PILL_RANKS, PillPlacer } from "./pill-placer";
import { type PriceLineFigures, priceLinePillText } from "./texts";
import { useArmedRemove } from "./use-armed-remove";

type Chart = Omit<ChartHandles, "whitespaceSeriesRef" | "visibleBars" | "barsTick"> & Pick<ChartOverlayProps, "look">;

interface Props {
  chart: Chart;
  /**
   * The lines in the order in which they are drawn. If two lines have the same price, the pill of the earlier line
   * usually stays at this price, and the other pill moves away. Exception: the pills of alerts, unsent orders,
   * calculated prices (such as break-evens) and the AI trader make room for the pills of positions and orders.
   */
  lines: readonly PriceLine[];
  figures: Omit<PriceLineFigures, "refPrice">;
  onDraggingChange: (dragging: boolean) => void;
}

/**
 * Shows price lines on a chart. Each price has a line of the chart library, and a pill that the user can drag, remove
 * or click.
 */
export function PriceLinePills({ chart, lines, figures, onDraggingChange }: Props) {
  const latest = useRef({ lines, figures, onDraggingChange });
  latest.current = { lines, figures, onDraggingChange };
  const layer = useRef<HTMLDivElement>(null);
  const { armed, remove } = useArmedRemove((id) => lineOf(latest.current.lines, id));

  const { chartRef, seriesRef, containerRef, barsRef, onFrame, requestFrame, onPrice } = chart;
  const { placer, drag, hands, yOf } = useMemo(() => {
    const placer = new PillPlacer(requestFrame);
    const yOf = (price: number) => quietly(() => seriesRef.current?.priceToCoordinate(price)) ?? null;
    const drag = new PillDrag({
      yOf,
      priceAt: (y) => quietly(() => seriesRef.current?.coordinateToPrice(y)),
      digits: () => latest.current.figures.digits,
      lineOf: (id) => lineOf(latest.current.lines, id),
      onDraggingChange: (dragging) => latest.current.onDraggingChange(dragging),
      requestFrame,
    });
    const placeOf = ({ clientX, clientY }: PointerEvent) => {
      const { left, top } = containerRef.current?.getBoundingClientRect() ?? { left: 0, top: 0 };
      return { x: clientX - left, y: clientY - top };
    };
    const pressOf = (event: PointerEvent): PillPress => ({ pointerId: event.pointerId, y: placeOf(event).y });
    const hands: PillActions = {
      mount: (id, element) => placer.add(id, element),
      press: (id, event) => {
        const line = lineOf(latest.current.lines, id);
        if (!line || event.button !== 0) return;
        claimPress(event.nativeEvent, chartRef.current);
        event.currentTarget.setPointerCapture(event.pointerId);
        drag.start(line, pressOf(event));
      },
      move: (event) => drag.move(pressOf(event)),
      release: (event) => {
        const { x, y } = placeOf(event);
        const pane = chartRef.current && quietly(() => chartRef.current?.paneSize());
        const isInPane = (at: number) => at >= 0 && at <= (pane?.height ?? 0);
        const isOverChart = x >= 0 && x <= (containerRef.current?.clientWidth ?? 0) && isInPane(y);
        // A pill can be far from its line, so also check the line: the user can't see a price outside of the pane.
        if (isOverChart && isInPane(drag.y ?? y)) drag.end(event.pointerId);
        else drag.giveBack(event.pointerId);
      },
      lose: ({ pointerId }) => drag.giveBack(pointerId),
      remove,
      click: (id) => lineOf(latest.current.lines, id)?.onClick?.(),
    };
    return { placer, drag, hands, yOf };
  }, [chartRef, seriesRef, containerRef, requestFrame, remove]);

  // Cancel the drag when the panel creates a new chart, because the pointer would be at another price there.
  const { chartVersion } = chart;
  useEffect(() => () => drag.cancel(), [drag, chartVersion]);
  useEffect(() => {
    if (drag.id !== null && !lineOf(lines, drag.id)?.draggable) drag.cancel();
  }, [drag, lines]);
  useNativeLines(chart, lines);

  const hasLines = lines.length > 0;
  // When `chartVersion` changes, the panel has a new series, so register the pills again.
  useLayoutEffect(() => {
    const series = seriesRef.current;
    if (!hasLines || !series) return;
    return endOfAll(
      PILL_RANKS.map((rank) =>
        textsOf(series).add(rank, (room) =>
          placer.place(rank, room, { lines: latest.current.lines, yOf, dragged: drag }),
        ),
      ),
    );
  }, [hasLines, seriesRef, chartVersion, placer, drag, yOf]);

  const refPrice = useSyncExternalStore(hasLines ? onPrice : never, () => barsRef.current.at(-1)?.close ?? 0);
  useLayoutEffect(() => {
    if (!hasLines) return;
    let scaleWidth = 0;
    return onFrame(() => {
      drag.deliver();
      const chart = chartRef.current;
      if (!latest.current.lines.some(({ schildOrt }) => schildOrt === "rechts")) return;
      const width = (chart && quietly(() => chart.priceScale("right").width())) || SCALE_WIDTH_GUESS;
      if (width === scaleWidth) return;
      scaleWidth = width;
      layer.current?.style.setProperty("--scale-width", `${width}px`);
    });
  }, [hasLines, drag, chartRef, onFrame]);

  return (
    <div
      ref={layer}
      className={styles.layer}
      // Pass wheel events on to the chart, so that the user can zoom while the pointer is over a pill.
      onWheel={({ nativeEvent }) =>
        chartRef.current?.chartElement().dispatchEvent(new WheelEvent("wheel", nativeEvent))
      }
    >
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
const lineOf = (lines: readonly PriceLine[], id: string) => lines.find((line) => line.id === id);

function useNativeLines({ seriesRef, chartVersion, look }: Chart, lines: readonly PriceLine[]): void {
  const { background } = look.design;
  const native = useRef<NativeLines | null>(null);
  // When `chartVersion` changes, the panel has a new series without lines, so create all lines again.
  useEffect(() => {
    const series = seriesRef.current;
    const own = series && new NativeLines(series);
    native.current = own;
    return () => own?.clear();
  }, [seriesRef, chartVersion]);
  useEffect(() => native.current?.sync(lines, background), [lines, background, chartVersion]);
}
