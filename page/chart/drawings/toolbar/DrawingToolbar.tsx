import { ArrowLeftRight, SlidersHorizontal, Trash2 } from "lucide-react";
import { useLayoutEffect, useRef, useState } from "react";
import { LockClosedIcon, LockOpenIcon } from "../../../controls/toolbar-icons";
import { IconButton, ToolbarSeparator } from "../../../ui";
import type { ChartOverlayProps } from "../../contract";
import type { Drawing, StyledDrawing } from "../drawing";
import { DrawingsStore } from "../drawings-store";
import type { SheetRef } from "../layer/use-drawing-sheet";
import { DrawingProperties } from "./DrawingProperties";
import styles from "./DrawingToolbar.module.css";
import { isInSight, toolbarPlace } from "./toolbar-place";

interface Props {
  drawing: StyledDrawing;
  chart: ChartOverlayProps;
  sheetRef: SheetRef;
}

const SWATCHES = ["#f4ba34", "#3b82f6", "#ef4444", "#22c55e"];
const WIDTHS = [1, 2, 3];

/** The small toolbar beside the selected drawing. */
export function DrawingToolbar({ drawing, chart, sheetRef }: Props) {
  const { id, type, color, width, sync = false, locked = false } = drawing;
  const [isOpen, setOpen] = useState(false);
  const bar = useRef<HTMLDivElement>(null);
  const latest = useRef(drawing);
  latest.current = drawing;
  const change = (patch: Partial<Drawing>) => DrawingsStore.getState().updateDrawing(id, patch);

  const { onFrame } = chart;
  useLayoutEffect(
    () =>
      onFrame(() => {
        const [element, sheet] = [bar.current, sheetRef.current];
        const box = sheet?.boxOf(id);
        if (!element || !sheet) return;
        const pane = { width: sheet.context.width(), height: sheet.context.height() };
        const isShown = box && isInSight(box, latest.current, pane);
        element.style.visibility = isShown ? "visible" : "hidden";
        if (!isShown) return;
        const own = { width: element.offsetWidth, height: element.offsetHeight };
        const { left, top } = toolbarPlace(box, type, pane, own);
        element.style.left = `${Math.round(left)}px`;
        element.style.setProperty("--top", `${Math.round(top)}px`);
      }),
    [onFrame, sheetRef, id, type],
  );

  return (
    <>
      <div ref={bar} role="toolbar" aria-label="Zeichnung" className={styles.bar}>
        {SWATCHES.map((swatch) => (
          <IconButton
            key={swatch}
            label={swatch}
            pressed={swatch === color}
            icon={<span className={styles.dot} style={{ background: swatch }} />}
            onClick={() => change({ color: swatch })}
          />
        ))}
        <ToolbarSeparator />
        {WIDTHS.map((px) => (
          <IconButton
            key={px}
            label={`${px}px`}
            pressed={px === width}
            icon={<span className={styles.stroke} style={{ height: px }} />}
            onClick={() => change({ width: px })}
          />
        ))}
        <ToolbarSeparator />
        <IconButton
          label={sync ? "Nicht mehr in der Farbgruppe teilen" : "In der Farbgruppe teilen (alle Fenster der Gruppe)"}
          pressed={sync}
          icon={<ArrowLeftRight />}
          // A drawing that is no longer shared moves to this panel, because the panel that it belongs to may be closed.
          onClick={() => change(sync ? { sync: false, panelId: chart.panelId } : { sync: true })}
        />
        <IconButton
          label={locked ? "Entsperren" : "Sperren (nicht mehr verschiebbar)"}
          pressed={locked}
          icon={locked ? <LockClosedIcon /> : <LockOpenIcon />}
          onClick={() => change({ locked: !locked })}
        />
        <IconButton
          label="Eigenschaften"
          pressed={isOpen}
          icon={<SlidersHorizontal />}
          onClick={() => setOpen(!isOpen)}
        />
        <IconButton
          label="Löschen"
          variant="danger"
          icon={<Trash2 />}
          onClick={() => DrawingsStore.getState().removeDrawing(id)}
        />
      </div>
      {isOpen && <DrawingProperties drawing={drawing} below={bar} onChange={change} onClose={() => setOpen(false)} />}
    </>
  );
}
