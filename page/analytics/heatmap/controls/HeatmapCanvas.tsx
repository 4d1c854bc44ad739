import { type PointerEvent, type ReactNode, useEffect, useState } from "react";
import { useCanvas } from "../../canvas/use-canvas";
import type { Heatmap, Reading } from "../heatmap";
import styles from "./Heatmap.module.css";

interface Props<R> {
  heatmap: Pick<Heatmap, "attach" | "setInSight"> & { readingAt(x: number, y: number): R | null };
  panelId: string;
  /** Describes the heatmap for screen readers. */
  label: string;
  /** Returns the lines of the tooltip for the cell under the pointer. */
  read(reading: R): readonly (readonly [name: string, value: string])[];
  /** Elements that are laid over the heatmap. */
  children?: ReactNode;
}

/** The position of the pointer on the canvas, and the size of the canvas. */
interface Point {
  x: number;
  y: number;
  width: number;
  height: number;
}

const REREAD_MS = 1000;
const LINE_PX = 16;
const BOX_PX = 8;
const GAP = 16;

export function HeatmapCanvas<R = Reading>({ heatmap, panelId, label, read, children }: Props<R>) {
  const canvas = useCanvas(`heatmap ${panelId}`, heatmap);
  const [point, setPoint] = useState<Point | null>(null);
  // The heatmap moves on while the pointer rests, so read the values under the pointer again.
  useEffect(() => {
    if (!point) return;
    const timer = setTimeout(() => setPoint({ ...point }), REREAD_MS);
    return () => clearTimeout(timer);
  }, [point]);

  const follow = ({ nativeEvent: { offsetX: x, offsetY: y }, currentTarget, buttons }: PointerEvent) =>
    setPoint(buttons === 0 ? { x, y, width: currentTarget.clientWidth, height: currentTarget.clientHeight } : null);
  const reading = point && heatmap.readingAt(point.x, point.y);
  const lines = reading ? read(reading) : [];
  return (
    <div className={styles.heat}>
      <canvas
        ref={canvas}
        role="img"
        aria-label={label}
        onPointerMove={follow}
        onPointerDown={() => setPoint(null)}
        onPointerLeave={() => setPoint(null)}
        onWheel={() => setPoint(null)}
      />
      {point && lines.length > 0 && (
        <dl className={styles.reading} style={placeTooltip(point, BOX_PX + LINE_PX * lines.length)}>
          {lines.map(([name, value]) => (
            <div key={name}>
              <dt>{name}:</dt>
              <dd>{value}</dd>
            </div>
          ))}
        </dl>
      )}
      {children}
    </div>
  );
}

/** Returns the position of the tooltip: on the side with more room, and below the pointer if there is room for it. */
function placeTooltip({ x, y, width, height }: Point, boxHeight: number) {
  const top = y + GAP + boxHeight <= height ? y + GAP : Math.max(0, y - GAP - boxHeight);
  return x < width / 2 ? { left: x + GAP, top } : { right: width - x + GAP, top };
}
