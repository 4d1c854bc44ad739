import { type PointerEvent, type ReactNode, useState } from "react";
import { useCanvas } from "../../canvas/use-canvas";
import { formatCompactAmount } from "../draw/amounts";
import type { Heatmap, Reading } from "../heatmap";
import styles from "./Heatmap.module.css";
import { placeTooltip } from "./place-tooltip";

interface Props<R> {
  heatmap: Pick<Heatmap, "attach" | "setInSight"> & { readingAt(x: number, y: number): R | null };
  panelId: string;
  /** What it shows, for those who can't see it. */
  label: string;
  /** The lines of the box at the pointer. */
  read(reading: R): readonly (readonly [name: string, value: string])[];
  /** Laid over the heat. */
  children?: ReactNode;
}

interface Hover {
  left: number;
  top: number;
  lines: ReturnType<Props<unknown>["read"]>;
}

const LINE_PX = 16;
const BOX_PX = 8;
const BOX_WIDTH = 170;

export function HeatmapCanvas<R = Reading>({ heatmap, panelId, label, read, children }: Props<R>) {
  const canvas = useCanvas(`heatmap ${panelId}`, heatmap);
  const [hover, setHover] = useState<Hover | null>(null);

  const follow = ({ nativeEvent, currentTarget, buttons }: PointerEvent) => {
    const { offsetX, offsetY } = nativeEvent;
    const reading = buttons === 0 ? heatmap.readingAt(offsetX, offsetY) : null;
    if (!reading) return setHover(null);
    const lines = read(reading);
    const { clientWidth, clientHeight } = currentTarget;
    const height = BOX_PX + LINE_PX * lines.length;
    setHover({ ...placeTooltip(offsetX, offsetY, clientWidth, clientHeight, BOX_WIDTH, height), lines });
  };
  return (
    <div className={styles.heat}>
      <canvas
        ref={canvas}
        role="img"
        aria-label={label}
        onPointerMove={follow}
        onPointerDown={() => setHover(null)}
        onPointerLeave={() => setHover(null)}
      />
      {hover && (
        <dl className={styles.reading} style={{ left: hover.left, top: hover.top }}>
          {hover.lines.map(([name, value]) => (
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

export const formatUsd = (usd: number): string => `$${formatCompactAmount(usd)}`;
