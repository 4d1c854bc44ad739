import { type KeyboardEvent, type PointerEvent, useEffect, useRef, useState } from "react";
import { ChartToolsStore, RIGHT_MARGIN_MAX_BARS, RIGHT_MARGIN_MIN_BARS } from "../../state/workspace/chart-tools-store";
import { useT } from "../../texts";
import type { ChartOverlayProps } from "../contract";
import { claimPress, onLetGo, quietly } from "../kit";
import styles from "./RightMarginHandle.module.css";

/**
 * A handle that the user drags to change the width of the empty space after the newest candle. If the chart is scrolled
 * to its end, the handle is at the newest candle. Scrolling doesn't move the handle.
 */
export function RightMarginHandle(chart: ChartOverlayProps) {
  return chart.rightMargin ? <Handle {...chart} /> : null;
}

function Handle({ chartRef, containerRef, onFrame, requestFrame }: ChartOverlayProps) {
  const t = useT();
  const bars = ChartToolsStore((state) => state.randRechts);
  const { setRandRechts } = ChartToolsStore.getState();
  const handle = useRef<HTMLDivElement>(null);
  const [isDragged, setDragged] = useState(false);

  useEffect(() => {
    let shown = Number.NaN;
    return onFrame(() => {
      const scale = quietly(() => chartRef.current?.timeScale());
      if (!scale || !handle.current) return;
      const x = Math.round(scale.width() - ChartToolsStore.getState().randRechts * scale.options().barSpacing);
      if (x === shown) return;
      shown = x;
      handle.current.style.translate = `${x}px`;
      handle.current.style.visibility = "visible";
    });
  }, [chartRef, onFrame]);
  // When the margin (`bars`) changes, the chart isn't always redrawn. So request a frame, which moves the handle.
  useEffect(requestFrame, [bars, requestFrame]);

  const drag = (event: PointerEvent) => {
    const scale = quietly(() => chartRef.current?.timeScale());
    const left = containerRef.current?.getBoundingClientRect().left;
    if (event.button !== 0 || !scale || left === undefined) return;
    claimPress(event.nativeEvent, chartRef.current);
    handle.current?.focus();
    const [end, spacing] = [left + scale.width(), scale.options().barSpacing];
    const done = new AbortController();
    const { signal } = done;
    onLetGo(event, signal, () => {
      done.abort();
      setDragged(false);
    });
    setDragged(true);
    window.addEventListener("pointermove", ({ clientX }) => setRandRechts((end - clientX) / spacing), { signal });
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const step = { ArrowLeft: 1, ArrowRight: -1 }[event.key];
    if (!step) return;
    event.preventDefault();
    event.stopPropagation();
    setRandRechts(bars + step);
  };

  return (
    <div
      ref={handle}
      className={styles.handle}
      role="slider"
      tabIndex={0}
      aria-label={t("chart.randGriff")}
      aria-valuemin={RIGHT_MARGIN_MIN_BARS}
      aria-valuemax={RIGHT_MARGIN_MAX_BARS}
      aria-valuenow={bars}
      data-tooltip={t("chart.randGriffHint", { n: bars })}
      data-dragged={isDragged || undefined}
      onPointerDown={drag}
      onKeyDown={onKeyDown}
    />
  );
}
